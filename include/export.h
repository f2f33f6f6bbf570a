// Marks what liboxa.so offers to drivers; everything else stays hidden in the library.
#pragma once

#define OXA_EXPORT __attribute__((visibility("default")))
