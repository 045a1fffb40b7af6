#pragma once

#include <json/value.h>

#include <string>

// What a person or a test has written into a JSON file; null when there is none. Throws for a file
// that is no JSON.
Json::Value ReadJsonFile(const std::string& path);
