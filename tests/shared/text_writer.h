// Text into a buffer of the caller: always terminated, cut at its end.
#pragma once

#include <cstddef>

namespace OXA {

class TextWriter
{
public:
    TextWriter(char* buffer, size_t capacity);

    [[gnu::format(printf, 2, 3)]] void Add(const char* format, ...);
    // Of the whole text, the part that did not fit included.
    size_t Length() const { return length_; }

private:
    char* buffer_;
    size_t capacity_;
    size_t length_ = 0;
};

} // namespace OXA
