#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component for its catalogue. The objects are what a person or a test has written into
// the file "catalogue.json" of the folder: an array of composites, in the manner of unit_file.h. A
// number among them is a pause of so many seconds.
//
// Each report reads the file afresh and gives the objects that match the pattern, in order, with
// the properties that the mask names; without a pattern or a mask all. What fails it is traced too.
// Its calls come from a thread of the component, which is destroyed once all reports have ended.
std::unique_ptr<Core::Component> OpenCatalogue(const std::string& folder);
