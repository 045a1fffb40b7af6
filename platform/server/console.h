#pragma once

#include <json/value.h>

#include <boost/beast/http.hpp>
#include <map>
#include <mutex>
#include <string>

// The consoles of the management server. All they know is in files of one folder, each a JSON
// object of entries by their ids; people and tests may read and change them while the server runs:
//
//     settings.json       the port, both consoles' tokens, the client that may buy one
//     plans.json          as the consoles show them; a plan protects what its "sources" name
//     resources.json      by instance id, with their "installedApplications"
//     users.json          by the id of an account, and by that of its user
//     groups.json
//     locked_backups.json by backup id: what it takes to recover from them, see CheckCredentials
//     credentials.json    by address: what has been stored to that end
//     *drafts.json, recoveries.json
//     faults.json         requests that are to fail, see main.cpp
class Console {
public:
    using Request = boost::beast::http::request<boost::beast::http::string_body>;
    using Response = boost::beast::http::response<boost::beast::http::string_body>;

    explicit Console(const std::string& folder) : folder_(folder) {}

    Response Answer(const Request& request);  // on any thread

    // A file of the folder; null when there is none.
    Json::Value Load(const std::string& name) const;
    void Save(const std::string& name, const Json::Value& value) const;  // whole or not at all

private:
    friend struct Call;

    const std::string folder_;
    std::mutex mutex_;
    std::map<std::string, bool> subscriptions_;  // whether the last plan has been sent
};
