#pragma once

#include <string>
#include <string_view>

#include "api/frame/caller.h"
#include "base/json/json.h"
#include "state/bundle.h"
#include "state/locks.h"

// What people open, change and save as a whole, such as a credential, a form or a project's alerts. Whoever opens one
// gets its `currentVersion`, a digest of all that a save replaces. A save may name this as its `version`, and is then
// refused when somebody else has saved meanwhile:
//
//     routes.Post("/form/get", Right::Read, [this](const Caller& caller, const FormUid& request) {
//         return Ok(WithVersion(Find(caller, request.uid), Stored(caller, request.uid)));
//     });
//     routes.Post("/form/update", Right::Write,
//                 [this](const Caller& caller, const DesignedForm& request, const VersionedSave& save) {
//                     return Ok(save.Replace("form/" + request.uid, request,
//                                            [&] { return Stored(caller, request.uid); },
//                                            [&] { forms_.UpdateForm(request); }));
//                 });
//
// The two members have different names, so that a program may change what it has read and send all of it back.
namespace api {

struct Replaced {
    std::string version;  // "": whatever is stored
};
BOOST_DESCRIBE_STRUCT(Replaced, (), (version))

std::string DigestOf(json::Value content);

template <class Content>
std::string VersionOf(const Content& content) {
    return DigestOf(json::ToValue(content));
}

// An answer that shows something with its version.
template <class View, class Content>
json::Object WithVersion(const View& view, const Content& content) {
    json::Object answer = json::ToValue(view).as_object();
    answer["currentVersion"] = VersionOf(content);
    return answer;
}

class VersionedSave {
public:
    VersionedSave(state::Bundle& state, const Caller& caller, std::string version)
        : state_(state), caller_(caller), version_(std::move(version)) {}

    // Calls `write` when nobody has saved since the version that the request names. `stored` reads what is there, in
    // the form of what is `wanted`.
    template <class Content, class Stored, class Write>
    json::Object Replace(const std::string& thing, const Content& wanted, const Stored& stored,
                         const Write& write) const {
        const state::LockHandle turn = Turn(thing);
        if (!version_.empty()) Check<Content>(wanted, stored());
        write();
        return version_.empty() ? json::Object() : Answer<Content>(stored());
    }

    // The parts of that, for a store that has a lock of its own.

    // Only one caller at a time has the turn to change this thing.
    state::LockHandle Turn(const std::string& thing) const { return state_.locks->LockOrThrow("Save#" + thing); }
    // Throws Error (base::kChanged) unless `stored` still has this version. Who repeats a request, since its answer was
    // lost, finds his own content there.
    template <class Content>
    void CheckVersion(const std::string& version, const Content& wanted, const Content& stored) const {
        if (!version.empty()) Compare(version, VersionOf(wanted), VersionOf(stored));
    }
    template <class Content>
    void Check(const Content& wanted, const Content& stored) const {
        CheckVersion(version_, wanted, stored);
    }
    // Has the new version if the request names one, and else is empty.
    template <class Content>
    json::Object Answer(const Content& stored) const {
        if (version_.empty()) return {};
        RememberAuthor(VersionOf(stored));
        return WithVersion(json::Object(), stored);
    }
    // Whoever finds this version instead of an older one hears that this caller has saved it.
    void RememberAuthor(const std::string& version) const;

private:
    void Compare(const std::string& version, const std::string& wanted, const std::string& stored) const;

    state::Bundle& state_;
    const Caller& caller_;
    std::string version_;
};

}  // namespace api
