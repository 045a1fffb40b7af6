#pragma once

#include <memory>
#include <string>

#include "agent/component.h"

// The agent's component for HTTP: real requests, with HTTPS alone. The file "http.json" of the
// folder may change these, from the next request on:
//
//     {
//         "timeout": 30,    // seconds for a request and its answer
//         "authorities": "server/certificate.pem"    // a file below the folder: whom to trust
//     }                                              // in place of the machine's own
std::unique_ptr<Core::Component> OpenHttpClient(const std::string& folder);
