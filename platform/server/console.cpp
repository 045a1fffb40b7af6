/*
 * Answers the HTTP requests of a backup console and its accounts from JSON files in one folder.
 * Console::Answer takes one request at a time under a lock; Call::Execute checks the token, parses
 * the body, finds the route and runs its handler. A handler returns the answer's body or throws a
 * Refusal, which Answer turns into a response. Handlers load a whole file, change their copy and
 * save it, so a refusal before the save leaves the file as it was. Drafts gather changes over
 * several requests before they become plans or recoveries; subscriptions live in memory.
 */
#include "console.h"

#include <json/reader.h>
#include <json/writer.h>
#include <openssl/evp.h>

#include <boost/algorithm/string.hpp>
#include <filesystem>
#include <fstream>

namespace http = boost::beast::http;

namespace {

// Shared by the route table and by Execute, which exempts this path from the bearer token, since a
// client comes here to get one.
constexpr char kTokenPath[] = "/api/2/idp/token";

// Thrown to end a request early from any depth. Answer also uses it to hold a successful result,
// with status 200.
struct Refusal {
    unsigned status;
    // Null means a response without body text.
    Json::Value body;
};

// Starts from an object value rather than null, so an empty list still gives {}.
Json::Value Object(std::initializer_list<std::pair<const char*, Json::Value>> members) {
    Json::Value object(Json::objectValue);
    for (const auto& [name, value] : members) object[name] = value;
    return object;
}

Refusal BadRequest(const char* reason, const std::string& cause) {
    return {400, Object({{"reason", reason}, {"cause", cause}})};
}

// The kernel gives a new random UUID at each read, in lower case. Ids are kept in upper case,
// which is why plan ids from a request are converted before a lookup.
std::string MakeId() {
    std::string id;
    std::ifstream("/proc/sys/kernel/random/uuid") >> id;
    return boost::to_upper_copy(id);
}

std::string Base64(const std::string& text) {
    // Three bytes become four characters, rounded up, and EVP_EncodeBlock adds a terminating zero.
    // For 5 bytes that is (5 + 2) / 3 * 4 + 1 = 9; the call returns 8, and the resize cuts the
    // zero off.
    std::string encoded((text.size() + 2) / 3 * 4 + 1, 0);  // and a zero
    encoded.resize(EVP_EncodeBlock(reinterpret_cast<uint8_t*>(encoded.data()),
                                   reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    return encoded;
}

// The entry of that id, which must exist.
Json::Value& Find(Json::Value& entries, const std::string& id) {
    // A null value has no members, so a file that does not exist ends here with 404 too. The
    // result refers into `entries`, which has to outlive it.
    if (!entries.isMember(id)) throw Refusal{404, Object({{"error", "There is no " + id}})};
    return entries[id];
}

}  // namespace

// One request with what its handler needs.
struct Call {
    using Handler = Json::Value (Call::*)();

    // Both references have to outlive the Call, which Answer creates for a single request.
    Console& console;
    const Console::Request& request;
    std::vector<std::string> ids = {};  // what the stars in the route's path stand for
    std::string query = {};             // the value of its only key
    // Stays null when the request has no body, and for the token path, whose body is not parsed.
    Json::Value body = {};
    std::map<std::string, std::string> headers = {};  // of the answer

    Json::Value Execute();

    Json::Value Load(const char* name) const { return console.Load(name); }

    // Returns a copy, because the loaded entries end with this call. To change an entry, a handler
    // loads the file itself, uses Find and saves.
    Json::Value GetEntry(const char* name, const std::string& id) const {
        Json::Value entries = Load(name);
        return Find(entries, id);
    }

    // Gives a new entry its id.
    Json::Value Add(const char* name, const char* answered_as, const Json::Value& value) const {
        // The first entry of a kind needs no file: Load gives null then, and the assignment below
        // turns it into an object.
        Json::Value entries = Load(name);
        const std::string id = MakeId();
        entries[id] = value;
        console.Save(name, entries);
        return Object({{answered_as, id}});
    }

    // ---- Plans

    Json::Value GetApplicablePlans() {
        Json::Value plans(Json::arrayValue);
        for (const std::string& id : Load("plans").getMemberNames())
            plans.append(Object({{"ID", id}}));
        return Object({{"Plans", plans}});
    }

    // The query is looked for as a part of each source's id, so an empty one matches every source.
    // A plan appears once for each source that matches.
    Json::Value GetProtectedResources() {
        Json::Value found(Json::arrayValue);
        for (const Json::Value& plan : Load("plans"))
            for (const Json::Value& source : plan["sources"]["data"])
                if (source["id"].asString().find(query) != std::string::npos)
                    found.append(Object({{"planId", plan["id"]}}));
        return Object({{"data", found}});
    }

    Json::Value GetPlan() {
        // Ids are stored in upper case, so a request for "1b4e28ba-..." finds the plan
        // "1B4E28BA-...".
        return Object({{"data", GetEntry("plans", boost::to_upper_copy(ids[0]))}});
    }

    Json::Value GetResources() {
        Json::Value data(Json::arrayValue);
        // An unknown id yields null, and the answer is then an empty list instead of a 404. The
        // lookup works on a loaded copy and does not touch the file.
        const Json::Value resource = Load("resources")[query];
        if (!resource.isNull()) data.append(resource);
        return Object({{"data", data}});
    }

    // ---- Subscriptions: the list of plans comes without its last one, which a poll brings.

    Json::Value Subscribe() {
        const std::string id = MakeId();
        // False means that the last plan has not been delivered yet; the first poll sets it to
        // true.
        console.subscriptions_[id] = false;
        headers["Set-Cookie"] = "subscription=" + id + "; Path=/bc; Secure; HttpOnly";
        return Object({{"id", id}});
    }

    // The id must be known and also appear in the request's cookie, as Subscribe set it; otherwise
    // the answer is 403. The flag is returned by reference so that PollPlans can change it.
    bool& FindSubscription(const std::string& id) {
        const auto found = console.subscriptions_.find(id);
        if (found == console.subscriptions_.end() ||
            request["Cookie"].find("subscription=" + id) == boost::beast::string_view::npos)
            throw Refusal{403, Object({{"error", Object({{"code", 1002},
                                                         {"message", "Not your subscription"}})}})};
        return found->second;
    }

    Json::Value ListPlans() {
        // Called just for its refusal; listing does not change the flag.
        FindSubscription(query);
        Json::Value data(Json::arrayValue);
        for (const Json::Value& plan : Load("plans")) data.append(plan);
        // The maximum keeps the unsigned subtraction from wrapping when there are no plans: 0
        // gives 1 - 1 = 0, and 3 gives 2. The 1u matches the type of size(), as std::max needs.
        data.resize(std::max(data.size(), 1u) - 1);
        return Object({{"data", data}});
    }

    Json::Value PollPlans() {
        Json::Value changes(Json::arrayValue);
        const Json::Value plans = Load("plans");
        // The exchange comes first, so the first poll uses up the subscription's one change even
        // when there are no plans. Later polls get an empty list.
        if (!std::exchange(FindSubscription(ids[0]), true) && !plans.empty()) {
            // Members of a JSON object are ordered by key, so this is the plan with the greatest
            // id, the same one that ListPlans leaves out of an unchanged file.
            changes.append(Object({{"data", *--plans.end()}}));
            headers["Retry-After"] = "1";
        }
        return changes;
    }

    // ---- Drafts are plans that nobody sees yet.

    Json::Value CreateDraft() {
        Json::Value plan;
        if (body.isMember("planId")) {
            // The copy keeps the plan's own id, by which SaveDraft later replaces that plan.
            plan = GetEntry("plans", boost::to_upper_copy(body["planId"].asString()));
        } else {
            // Set before the loop so that a draft without resources still has a list.
            plan["sources"]["data"] = Json::arrayValue;
            for (const Json::Value& id : body["resourcesIds"])
                plan["sources"]["data"].append(Object({{"id", id}}));
        }
        return Add("drafts", "DraftID", plan);
    }

    Json::Value ChangeDraft() {
        Json::Value drafts = Load("drafts");
        // Refers into `drafts`, so the changes below are part of what is saved at the end.
        Json::Value& plan = Find(drafts, ids[0]);
        const std::string& section = ids[1];
        if (section == "parameters") {
            plan["name"] = body["planName"];
        } else if (section == "scheme") {
            plan["scheme"] = body;
        } else if (section == "options") {
            // Merged name by name: options that the body does not mention keep their values,
            // whereas a scheme or a retention is replaced as a whole.
            for (const std::string& name : body.getMemberNames())
                plan["options"]["backupOptions"][name] = body[name];
        } else if (section == "application_options") {
            Json::Value& applications = plan["options"]["specificParameters"]["applications"];
            // The list is built anew, so leaving the flag out or false removes an earlier
            // "cPanel".
            applications = Json::arrayValue;
            if (body["cPanelBackupEnabled"].asBool()) applications.append("cPanel");
        } else if (section == "retention") {
            plan["route"]["stages"][0]["cleanup"] = body;
        } else {
            // Thrown before the save, so an unknown section leaves the draft alone.
            throw Refusal{404, {}};
        }
        console.Save("drafts", drafts);
        return {};
    }

    Json::Value SaveDraft() {
        // The last name in the path selects the operation: "create_plan" gives the draft a new id,
        // even if it was copied from a plan, while "save_plan" keeps the id it has.
        const bool is_new = ids[0] == "create_plan";
        if (!is_new && ids[0] != "save_plan") throw Refusal{404, {}};
        Json::Value drafts = Load("drafts"), plans = Load("plans");
        Json::Value plan = Find(drafts, body["draftId"].asString());
        if (is_new) {
            // The id has to be set before the archive's name is made from its first eight
            // characters: "Daily" with "1B4E28BA-..." gives "Daily-1B4E28BA".
            plan["id"] = MakeId();
            plan["enabled"] = true;
            plan["route"]["stages"][0]["archiveName"] =
                plan["name"].asString() + '-' + plan["id"].asString().substr(0, 8);
        }
        plans[plan["id"].asString()] = plan;
        console.Save("plans", plans);
        // The plans are saved before the draft is removed, so an exception from the first save
        // leaves the draft in its file.
        drafts.removeMember(body["draftId"].asString());
        console.Save("drafts", drafts);
        return is_new ? Object({{"PlanID", plan["id"]}}) : Json::Value();
    }

    Json::Value OperatePlan() {
        Json::Value plans = Load("plans");
        Json::Value& plan = Find(plans, boost::to_upper_copy(body["planId"].asString()));
        // An exception at any resource skips the save below, so a request applies to all its
        // resources or to none.
        for (const Json::Value& id : body["resourcesIds"]) {
            Json::Value others(Json::arrayValue);
            for (const Json::Value& source : plan["sources"]["data"])
                if (source["id"] != id) others.append(source);
            // `others` is the source list without this id, so a shorter list means that the id was
            // there. With sources A and B, id B leaves one of two and is in the plan; id C leaves
            // both and is not.
            const bool is_in_plan = others.size() < plan["sources"]["data"].size();
            if (ids[0] == "add_resources") {
                if (is_in_plan) throw BadRequest("assistantNotApplicableAlreadyApplied", "");
                // Adding appends to the full list, so A and B become A, B and C.
                others.append(Object({{"id", id}}));
            } else if (!is_in_plan) {
                throw BadRequest("notInPlan", id.asString());
            }
            // "run" just checks that the resource is in the plan. Names other than "run" and
            // "add_resources" take the resource out.
            if (ids[0] != "run") plan["sources"]["data"] = others;
        }
        console.Save("plans", plans);
        return {};
    }

    Json::Value GetCloudArchives() { return Object({{"data", Json::arrayValue}}); }

    // ---- Recovery

    // An entry of locked_backups.json has an "address" with the "userName" and "password" that open
    // it, or an "archivePassword", or both.
    void CheckCredentials(const std::string& backup) const {
        const Json::Value lock = Load("locked_backups")[backup];
        const auto refuse = [](const char* reason, const Json::Value& address, const char* type) {
            const Json::Value context =
                Object({{"resourceAddress", address}, {"resourceType", type}});
            return Refusal{400, Object({{"reason", reason}, {"context", context}})};
        };
        // Credentials are keyed by address. For a share that is the lock's address, for an archive
        // the id of the backup itself.
        const Json::Value stored = Load("credentials");
        // The share is checked first, so a backup with both locks is refused for the share until
        // that one is right, then for the archive.
        if (lock.isMember("address")) {
            const Json::Value found = stored[lock["address"].asString()];
            if (found["userName"] != lock["userName"] || found["password"] != lock["password"])
                throw refuse("accessDenied", lock["address"], "share");
        }
        // Absent members are null and nulls are equal, so a backup without an archive password
        // passes when none is stored for it.
        if (stored[backup]["password"] != lock["archivePassword"])
            throw refuse("passwordRequired", backup, "archive");
    }

    Json::Value StoreCredentials() {
        Json::Value credentials = Load("credentials");
        // Replaces whatever was stored for the same address, so a client can correct a wrong
        // password by sending it again.
        credentials[body["address"].asString()] = body;
        console.Save("credentials", credentials);
        return {};
    }

    Json::Value CreateRecoveryDraft() {
        // Comes before Add, so a refused backup leaves no draft behind.
        CheckCredentials(body["backupId"].asString());
        return Add("recovery_drafts", "DraftID", body);
    }

    Json::Value ChangeRecoveryDraft() {
        Json::Value drafts = Load("recovery_drafts");
        // The second name in the path becomes a member of the draft. A PUT to
        // ".../vm_destination_existing" thus supplies what ValidateRecoveryDraft looks for.
        Find(drafts, ids[0])[ids[1]] = body;
        console.Save("recovery_drafts", drafts);
        return {};
    }

    Json::Value ValidateRecoveryDraft() {
        const Json::Value draft = GetEntry("recovery_drafts", ids[0]);
        // A recovery of type "vm" needs its destination; other types are valid as they are. An
        // invalid draft is still answered with 200, and "isValid" tells the difference.
        const bool is_valid =
            draft["recoveryType"] != "vm" || draft.isMember("vm_destination_existing");
        Json::Value state = Object({{"isValid", is_valid}, {"issues", Json::arrayValue}});
        if (!is_valid) state["issues"][0]["status"]["cause"] = "The destination is missing.";
        Json::Value data;
        data.append(Object({{"state", state}}));
        return Object({{"data", data}});
    }

    Json::Value CreateRecovery() {
        // The recovery is a copy under an id of its own, and the draft stays. RunRecovery expects
        // this new id as "planId".
        return Add("recoveries", "PlanID", GetEntry("recovery_drafts", ids[0]));
    }

    Json::Value RunRecovery() {
        Json::Value recoveries = Load("recoveries");
        Find(recoveries, body["planId"].asString())["isRunning"] = true;
        console.Save("recoveries", recoveries);
        return {};
    }

    // ---- The account

    Json::Value BuyToken() {
        const Json::Value settings = Load("settings");
        const std::string client =
            settings["clientId"].asString() + ':' + settings["clientSecret"].asString();
        // HTTP basic authentication: the client's id and secret, joined by a colon, in Base64.
        if (request["Authorization"] != "Basic " + Base64(client)) throw Refusal{401, {}};
        return Object({{"access_token", settings["managementConsoleToken"]}});
    }

    Json::Value GetUser() { return GetEntry("users", ids[0]); }
    Json::Value GetGroup() { return GetEntry("groups", ids[0]); }

    Json::Value ChangeUser() {
        Json::Value users = Load("users");
        Json::Value& user = Find(users, ids[0]);
        // Optimistic locking: the version in the query and the one in the body must both equal the
        // stored one. With 3 stored, a change sent with 3 succeeds and stores 4, so a second
        // change based on 3 is refused.
        if (query != user["version"].asString() || body["version"] != user["version"])
            throw BadRequest("versionConflict", "The user has changed meanwhile.");
        // Members that the body does not name keep their values.
        for (const std::string& name : body.getMemberNames()) user[name] = body[name];
        user["version"] = user["version"].asInt() + 1;
        console.Save("users", users);
        return user;
    }

    Json::Value MakeLoginToken() {
        // isMember is asked first because two absent logins would compare equal as null.
        for (const Json::Value& user : Load("users"))
            if (user.isMember("login") && user["login"] == body["login"])
                return Object({{"ott", MakeId()}});
        throw BadRequest("noSuchUser", body["login"].asString());
    }
};

namespace {

// In a path, "*" stands for any one name.
constexpr struct {
    // Tells apart routes with the same path: GET on a recovery draft validates it, POST makes a
    // recovery from it.
    http::verb method;
    const char* path;
    Call::Handler handler;
} kRoutes[] = {
    {http::verb::post, "/bc/api/xqv/backup/plan_draft_operations/get_applicable_plans",
     &Call::GetApplicablePlans},
    {http::verb::get, "/bc/api/xqv/protected_resources", &Call::GetProtectedResources},
    {http::verb::get, "/bc/api/xqv/resources", &Call::GetResources},
    {http::verb::post, "/bc/api/subscriptions", &Call::Subscribe},
    {http::verb::post, "/bc/api/subscriptions/*", &Call::PollPlans},
    {http::verb::get, "/bc/api/xqv/backup/plans", &Call::ListPlans},
    {http::verb::get, "/bc/api/xqv/backup/plans/*", &Call::GetPlan},
    {http::verb::post, "/bc/api/xqv/backup/plan_drafts", &Call::CreateDraft},
    {http::verb::put, "/bc/api/xqv/backup/plan_drafts/*/*", &Call::ChangeDraft},
    {http::verb::post, "/bc/api/xqv/backup/plan_drafts_operations/*", &Call::SaveDraft},
    {http::verb::post, "/bc/api/xqv/backup/plan_operations/*", &Call::OperatePlan},
    {http::verb::get, "/bc/api/xqv/locations/cloud/archives", &Call::GetCloudArchives},
    {http::verb::post, "/bc/api/xqv/user_profiles/current/credentials", &Call::StoreCredentials},
    {http::verb::post, "/bc/api/xqv/recovery/plan_drafts", &Call::CreateRecoveryDraft},
    {http::verb::put, "/bc/api/xqv/recovery/plan_drafts/*/*", &Call::ChangeRecoveryDraft},
    {http::verb::get, "/bc/api/xqv/recovery/plan_drafts/*", &Call::ValidateRecoveryDraft},
    {http::verb::post, "/bc/api/xqv/recovery/plan_drafts/*", &Call::CreateRecovery},
    {http::verb::post, "/bc/api/xqv/recovery/plan_operations/run", &Call::RunRecovery},
    {http::verb::get, "/api/1/users/*", &Call::GetUser},
    {http::verb::put, "/api/1/users/*", &Call::ChangeUser},
    {http::verb::get, "/api/1/groups/*", &Call::GetGroup},
    {http::verb::post, "/api/2/idp/ott", &Call::MakeLoginToken},
    {http::verb::post, kTokenPath, &Call::BuyToken},
};

// Whether the path is that of a route; the names in place of its stars go to `ids`.
bool Matches(const std::string& path, const std::string& route, std::vector<std::string>& ids) {
    std::vector<std::string> names, patterns;
    boost::split(names, path, boost::is_any_of("/"));
    boost::split(patterns, route, boost::is_any_of("/"));
    // The caller passes the same vector for one route after another, so names from an earlier
    // attempt have to go.
    ids.clear();
    return std::ranges::equal(names, patterns, [&](const auto& name, const auto& pattern) {
        if (pattern == "*") ids.push_back(name);
        return pattern == "*" || name == pattern;
    });
}

}  // namespace

Json::Value Call::Execute() {
    const std::string target(request.target());
    const std::string path = target.substr(0, target.find('?'));
    // "/api/1/users/7?version=3" gives the path "/api/1/users/7" and the query "3". The value is
    // taken as sent, without decoding percent signs.
    if (const size_t value = target.find('='); value != target.npos)
        query = target.substr(value + 1);

    if (path != kTokenPath) {
        const bool is_backup = path.starts_with("/bc/");
        const char* console_token = is_backup ? "backupConsoleToken" : "managementConsoleToken";
        // Checked before the body and the route, so a request with a wrong token gets 401 even for
        // an unknown path.
        if (request["Authorization"] != "Bearer " + Load("settings")[console_token].asString())
            throw Refusal{401, {}};
        if (!request.body().empty() && !Json::Reader().parse(request.body(), body))
            throw BadRequest("notJson", "");
    }
    // The first match wins. Matches has filled `ids` by the time the handler runs.
    for (const auto& route : kRoutes)
        if (route.method == request.method() && Matches(path, route.path, ids))
            return (this->*route.handler)();
    throw Refusal{404, Object({{"error", "There is no " + path}})};
}

Console::Response Console::Answer(const Request& request) {
    // Held for the whole request, so that no other request comes between a handler's load and its
    // save, or touches the subscriptions meanwhile.
    const std::lock_guard lock(mutex_);
    // Declared outside the try block because its headers are needed after it.
    Call call{*this, request};
    Refusal answer{200, {}};
    try {
        answer.body = call.Execute();
    } catch (const Refusal& refusal) {
        answer = refusal;
    } catch (const Json::Exception& error) {  // a member is of another type
        answer = BadRequest("wrongBody", error.what());
    }
    Response response(http::status(answer.status), request.version());
    for (const auto& [name, value] : call.headers) response.set(name, value);
    response.set(http::field::content_type, "application/json");
    if (!answer.body.isNull()) response.body() = Json::FastWriter().write(answer.body);
    return response;
}

// A file that cannot be opened gives null, which handlers treat as an empty collection. One that
// does not parse throws a std::runtime_error, which Answer does not catch and its caller receives.
Json::Value Console::Load(const std::string& name) const {
    Json::Value value;
    std::ifstream file(folder_ + '/' + name + ".json");
    if (file && !Json::Reader().parse(file, value))
        throw std::runtime_error(name + ".json is no JSON");
    return value;
}

void Console::Save(const std::string& name, const Json::Value& value) const {
    const std::string path = folder_ + '/' + name + ".json";
    // The temporary stream is closed at the end of this statement, so the text is written out
    // before the rename puts the new file in the old one's place in one step.
    std::ofstream(path + ".new") << Json::StyledWriter().write(value);
    std::filesystem::rename(path + ".new", path);
}
