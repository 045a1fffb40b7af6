#pragma once

#include "core/file/dir.h"

// Paths of the local file system and the directories that everyone knows. Failures are thrown.
namespace Common {

String GetExecutablePath();   // of the running program; empty when it can't be found
String GetModuleDirectory();  // of this module

// The parts before and after the last "/"; a path without one is both.
String ExtractDirectory(const String& path);
String ExtractFileName(const String& path);

String JoinPath(const String& directory, const String& name);

// A directory object for a path, which may be relative to the working directory.
std::unique_ptr<rio_dir> OpenDirectoryByPath(const String& path);
std::unique_ptr<i_dir> OpenSpecialDirectoryById(uint32_t id);  // those of posix_dir.h

// The full paths of the same; they end in "/".
String GetDirectoryPath(const String& path);
String GetSpecialDirectoryPath(uint32_t id);

// Working, Temporary, State and Home end in "/", the others don't.
enum class KnownDirectory : uint32_t {
    Module = 0,
    Working = 1,
    Temporary = 2,
    State = 3,
    ProductState = 4,  // the product's folder in State
    Executable = 5,
    Home = 6,
    ProductHome = 7,  // the product's folder in Home
};
String QueryDirectoryFullPathByID(KnownDirectory id);

// True for an entry of any kind.
bool DirectoryExist(const String& path);

// Creates the directory and those above it, where they are missing.
void CreateDirectory(const String& path);

}  // namespace Common
