#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component for profiles and protected values. It finds what a person or a test has
// written into the file "profiles" of the folder, line by line, with a tab between the fields:
//
//     PROFILE      KIND    KEY     USER NAME    PASSWORD
//     protected    TYPE    NAME    VALUE
//
// PROFILE is a GUID in capitals, or "system" for the machine's own profile; KIND and TYPE are
// numbers. Each question reads the file, a secret one, afresh.
//
// A logon whose user name is the character 2 and a KEY stands for the machine's own credentials of
// KIND 5 under that key. Any other stands for itself.
std::unique_ptr<Core::Component> OpenProfiles(const std::string& folder);
