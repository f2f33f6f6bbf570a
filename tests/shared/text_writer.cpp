#include "shared/text_writer.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace OXA {

TextWriter::TextWriter(char* buffer, size_t capacity) : buffer_(buffer), capacity_(capacity)
{
    if (capacity_)
        buffer_[0] = 0;
}

void TextWriter::Add(const char* format, ...)
{
    const size_t used = std::min(length_, capacity_);
    va_list arguments;
    va_start(arguments, format);
    length_ += static_cast<size_t>(std::vsnprintf(buffer_ + used, capacity_ - used, format, arguments));
    va_end(arguments);
}

} // namespace OXA
