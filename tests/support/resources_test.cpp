/*
 * Checks that the test resources come out sorted by type, then by name, with their bytes intact.
 */
#include "support/resources.h"

#include <gtest/gtest.h>

#include <string>

namespace OXA {

std::span<const SResource> TestResources(); // the files in resources/ beside this one

namespace {

TEST(Resources, AreListedInOrder)
{
    std::string listed;
    for (const SResource& resource : TestResources())
        listed += std::string(resource.type) + "/" + std::string(resource.name) + " ";
    ASSERT_EQ(listed, "DATA/BYTES TEXT/BYTES TEXT/GREETING ");
    const auto contentOf = [](const SResource& resource) {
        return std::string(resource.content.begin(), resource.content.end());
    };
    // The explicit length keeps the leading zero byte, at which a plain C string would already
    // end.
    EXPECT_EQ(contentOf(TestResources()[0]), std::string("\x00\xff\x01", 3));
    EXPECT_EQ(contentOf(TestResources()[2]), "hello\n");
}

} // namespace
} // namespace OXA
