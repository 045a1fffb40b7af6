#pragma once

#include <algorithm>

#include "io/files/file_delegate.h"

// Gives at most 7 bytes at once, as a file may that gets them from elsewhere.
class ShortReadingFile final : public VizOdiziv::RioFileDelegate {
public:
    using VizOdiziv::RioFileDelegate::RioFileDelegate;

    void Read(void* buffer, size_t size, size_t& count) override {
        VizOdiziv::RioFileDelegate::Read(buffer, std::min<size_t>(size, 7), count);
    }
};
