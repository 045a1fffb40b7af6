#pragma once

#include <memory>
#include <string>

#include "por/unit.h"

// Reads a unit that a person or a test has written as JSON, in which comments are allowed:
//
//     {
//         "^Is": "Vuva::Dto::ItemProtection",         // a trait
//         "InstanceID:guid": "23002D64-E4A6-493D-AA18-BEC82B304E98",
//         "NextBackupTime.Time:time": "2026-12-31 03:00:00",
//         "Parameters": {"Name": ["web1", "web2"], "Sizes:u64": [5000000000]},
//         "Parameters.Name^Searchable": null,
//         "State": 1
//     }
//
// A name is a path as in por/access/path_utils.h, and behind it a kind, for an array that of its
// elements:
//
//     without one   null, true, false, a text, or a number that is unsigned and has 32 bits
//     i32 i64 u64   other numbers
//     time          a time in UTC, which becomes an i64: the seconds since 1970
//     guid
//     error         "0x40011 The file is gone.": a code and its text; "" is success
//
// Throws for a file that cannot be read or is wrong, and says where.
std::unique_ptr<Por::Construction::Unit> ReadUnitFile(const std::string& path);
