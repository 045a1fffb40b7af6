#pragma once

#include "por/unit.h"

namespace Por::Util {

// Appends the binary image of a unit, the form in which records without units store one. Nothing
// reads images here. Numbers are little-endian.
//
//     unit        'U'  value  traits  'E'
//     trait       'T'  name  unit                  sorted by name, then by unit
//     array       'A'  units
//     composite   'C'  { 'P'  name  unit }         sorted by name
//     nil         0
//     scalar      kind (1)  value (1, 1, 1, 2, 2, 4, 4, 8, 8, 8)       kinds 1 to 10
//     blob        11  length (4)  bytes
//     GUID        12  value (16)
//     string      13  length in bytes (4)  UTF-16 text; names too are strings
//     error       14  length (4)  binary form of core/common/error_image.h
//
// A length above 32 bits throws OutOfRange; the bytes before it stay in `out`.
void WriteBinaryImage(const View::Unit& unit, Blob& out);

}  // namespace Por::Util
