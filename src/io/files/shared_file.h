#pragma once

#include <memory>

#include "core/file/file.h"
#include "tasks/value_generator.h"

// Lets several users, on several threads, work with one open file. The generator gives each a file
// object of its own, with its own position and its own error; one thread at a time uses each.
namespace VizOdiziv {

std::unique_ptr<ValueGenerator<std::unique_ptr<Common::ri_file>>> CreateRiFileCloneGenerator(
    std::unique_ptr<Common::ri_file> file);

std::unique_ptr<ValueGenerator<std::unique_ptr<Common::rio_file>>> CreateRioFileCloneGenerator(
    std::unique_ptr<Common::rio_file> file);

}  // namespace VizOdiziv
