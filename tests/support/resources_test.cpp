#include "support/resources.h"

#include <gtest/gtest.h>

#include <string>

namespace OXA {

std::span<const SResource> TestResources(); // the files in resources/ beside this one

namespace {

TEST(Resources, AreListedInOrderAndReadByTypeAndName)
{
    std::string listed;
    for (const SResource& resource : TestResources())
        listed += std::string(resource.type) + "/" + std::string(resource.name) + " ";
    EXPECT_EQ(listed, "DATA/BYTES TEXT/BYTES TEXT/GREETING ");

    const auto read = [](std::string_view type, std::string_view name) {
        const auto content = ReadResource(TestResources(), type, name);
        return std::string(content.begin(), content.end());
    };
    EXPECT_EQ(read("TEXT", "GREETING"), "hello\n");
    EXPECT_EQ(read("DATA", "BYTES"), std::string("\x00\xff\x01", 3));
    EXPECT_EQ(read("DATA", "GREETING"), "");
}

} // namespace
} // namespace OXA
