#include <gtest/gtest.h>
#include "core/xml/xml_reader.h"
#include "core/xml/xml_writer.h"
