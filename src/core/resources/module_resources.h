#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/file/dir.h"

// The files that the module carries inside itself: the message catalogue, resource.xml and the
// detection scripts.
namespace Common {

// The path of the module's own file. Bytes from 0x80 up stand as U+F800 plus the byte, which
// ToFileSystemName turns back.
String GetModulePath();

// The resources that go with a module: the zip archive beside it that is named like it with the
// ending ".dat", or else the one inside it. Null when there is none.
std::unique_ptr<i_dir> CreateModuleResourceDir(const String& module_path);

// The resources of this module, as a directory object of the caller's own; null when there are
// none. They stay those of the first call, even when an update replaces the module's file.
std::unique_ptr<i_dir> GetResourceLoader();

// Opens a resource in the first of the languages that it has: "de/name" is the German form of
// "name", which is English. Without languages those of the user count, with English as the last
// resort. Null when there is none, or no directory.
std::unique_ptr<i_file> OpenResource(i_dir* directory, const std::string& name,
                                     std::vector<std::string> languages = {});

// All bytes of a resource of this module; none when it is missing or damaged.
std::string LoadModuleResource(const std::string& name);

}  // namespace Common
