#pragma once

#include <string>
#include <vector>

// Documents whose examples are code that a test runs.

// A file of the project, without indents, which examples have in the code alone, and without empty
// lines; or as it is.
std::string ReadProjectFile(const std::string& path, bool is_stripped = true);

// What stands in the document between each such opening and the next "```".
std::vector<std::string> FindBlocks(const std::string& document, const std::string& opening);

// The document has so many blocks of C++, and all of them stand in the code.
void ExpectExamples(const std::string& document, const std::string& code, size_t count);
