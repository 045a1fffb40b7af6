/*
 * Checks that the examples of a document stand in a source file. Both are read without indents and
 * empty lines, so a fenced block is found in the code by a plain substring search.
 */
#include "support/document.h"

#include <gtest/gtest.h>

#include <fstream>

std::string ReadProjectFile(const std::string& path, bool is_stripped) {
    std::ifstream file(PROJECT_FOLDER "/" + path);
    std::string text;
    // std::ws skips line breaks as well as spaces, so empty lines vanish together with the
    // indents.
    for (std::string line; std::getline(is_stripped ? file >> std::ws : file, line);)
        text += line + "\n";
    return text;
}

std::vector<std::string> FindBlocks(const std::string& document, const std::string& opening) {
    std::vector<std::string> blocks;
    for (size_t end = 0;;) {
        const size_t begin = document.find(opening, end);
        if (begin == document.npos) return blocks;
        // Without a closing fence the block takes the rest of the document.
        end = document.find("```", begin + opening.size());
        blocks.push_back(document.substr(begin + opening.size(), end - begin - opening.size()));
    }
}

void ExpectExamples(const std::string& document, const std::string& code, size_t count) {
    const std::string tested = ReadProjectFile(code);
    const auto examples = FindBlocks(ReadProjectFile(document), "```cpp\n");
    EXPECT_EQ(examples.size(), count);
    for (const std::string& example : examples)
        EXPECT_NE(tested.find(example), tested.npos) << example;
}
