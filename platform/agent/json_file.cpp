/*
 * Parses a JSON file whole; one that can't be opened, for whatever reason, gives null like a
 * missing one.
 */
#include "json_file.h"

#include <json/reader.h>

#include <fstream>

#include "core/common/error.h"

Json::Value ReadJsonFile(const std::string& path) {
    std::ifstream file(path);
    Json::Value value;
    Json::Reader reader;
    if (file && !reader.parse(file, value))
        throw Common::Error(1, (path + ": " + reader.getFormattedErrorMessages()).c_str());
    return value;
}
