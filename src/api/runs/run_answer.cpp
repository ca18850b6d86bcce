/*
 * Turns a run into the answer of a request, either as a JSON object with the outputs that the
 * snapshot holds, or as a response whose body is a file with all of them. LatestOutputs builds the
 * object, and ShortenInputs can then cut long inputs from it. AllOutputs writes the JSON piece by
 * piece, so earlier outputs needn't be gathered in memory first. Throughout, run.earlier runs
 * parallel to the document's apps and tells how many outputs of a node come before those in the
 * snapshot.
 */
#include "api/runs/run_answer.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "chat/messages/awaited_replies.h"
#include "runs/live/document.h"
#include "runs/runs.h"

namespace api {
namespace {

// Without a name, so that it takes no room once it is closed.
base::File MakeFile() {
    std::string path = std::filesystem::temp_directory_path() / "quenrift-answer-XXXXXX";
    // mkostemp writes the real name over the X's, so it needs a buffer that it may change.
    // O_CLOEXEC keeps the descriptor out of programs started with exec.
    base::File file(::mkostemp(path.data(), O_CLOEXEC));
    if (!file.IsOpen()) base::FailOnFile("can't make", path, errno);
    ::unlink(path.c_str());
    return file;
}

// Collects small pieces before they are written.
class TextFile {
public:
    TextFile& operator<<(std::string_view text) {
        buffer_ += text;
        if (buffer_.size() >= kBuffer) Flush();
        return *this;
    }
    http::FileBody Take() && {
        // Up to 65535 bytes may still wait in the buffer. Without this step both the file and the
        // size handed on would fall short.
        Flush();
        return {std::move(file_), size_};
    }

private:
    static constexpr std::size_t kBuffer = 1 << 16;

    void Flush() {
        if (!file_.WriteAll(buffer_)) base::FailOnFile("can't write", "the answer's file", errno);
        size_ += buffer_.size();
        buffer_.clear();
    }

    base::File file_ = MakeFile();
    std::string buffer_;
    std::uint64_t size_ = 0;
};

// `write` writes the value of one of the members.
void Write(TextFile& file, const json::Object& members, std::string_view key, const std::function<void()>& write) {
    // Opens the object in front of the first member and becomes the comma between the later ones.
    // If no member has the given key, write isn't called.
    std::string_view separator = "{";
    for (const auto& member : members) {
        file << separator << json::Text(json::Value(member.key())) << ":";
        if (member.key() == key) write();
        else file << json::Text(member.value());
        separator = ",";
    }
    file << "}";
}

// Elements go in as they are, so each has to be JSON text already. The brackets don't depend on
// the elements, so an empty list becomes [].
template <class Add>
void WriteList(TextFile& file, const Add& add) {
    std::string_view separator = "";
    file << "[";
    add([&](std::string_view element) {
        file << separator << element;
        separator = ",";
    });
    file << "]";
}

// Starts from the document and sets the times and the error of the execution record in it.
// turnedAway is there only for that one error; otherwise it is missing, not false.
json::Object Describe(const runs::Snapshot& run) {
    json::Object answer = json::ToValue(run.document).as_object();
    runs::ListedExecution listed;
    listed.Take(run.execution);
    answer["startAt"] = json::ToValue(listed.startAt);
    answer["endAt"] = json::ToValue(listed.endAt);
    answer["failure"] = run.execution.error;
    if (run.execution.error == chat::AwaitedReplies::kTurnedAway) answer["turnedAway"] = true;
    return answer;
}

http::Response JsonHead() {
    http::Response response;
    response.headers.Add("Content-Type", "application/json; charset=utf-8");
    return response;
}

}  // namespace

json::Object LatestOutputs(const runs::Snapshot& run) {
    json::Object answer = Describe(run);
    json::Array& apps = answer["apps"].as_array();
    // With 3 earlier outputs, the first one shown here is pass 3, counted from 0. A node without
    // the member shows its outputs from pass 0 on.
    for (std::size_t node = 0; node < apps.size(); ++node)
        if (run.earlier[node] > 0) apps[node].at("runtime").as_object()["earlier"] = run.earlier[node];
    return answer;
}

void ShortenInputs(json::Object& answer) {
    const auto is_long = [](const json::Value& value) {
        // Strings are measured by their bytes, objects and arrays by their JSON text. Numbers,
        // booleans and null count as 0, so they stay.
        const std::size_t size = value.is_string()       ? value.get_string().size()
                                 : value.is_structured() ? json::Text(value).size()
                                                         : 0;
        return size > runs::kShownOutputs;
    };
    const auto shorten = [&](json::Object& owner) {
        json::Value* const value = owner.if_contains("parameters");
        json::Object* const parameters = value ? value->if_object() : nullptr;
        if (!parameters) return false;
        const std::size_t count = parameters->size();
        // stable_erase returns the place behind the removed member, so the loop steps on only if
        // nothing was removed.
        for (auto one = parameters->begin(); one != parameters->end();)
            if (is_long(one->value())) one = parameters->stable_erase(one);
            else ++one;
        return parameters->size() < count;
    };
    if (is_long(answer["triggerData"])) answer["triggerData"] = "";
    for (json::Value& app : answer["apps"].as_array()) {
        json::Object& node = app.as_object();
        bool is_shorter = shorten(node);
        // shorten stands in front of the ||, so the runtime is worked on even if the node's own
        // parameters were already shortened.
        if (json::Value* const runtime = node.if_contains("runtime"); runtime && runtime->is_object())
            is_shorter = shorten(runtime->get_object()) || is_shorter;
        if (is_shorter) node["shortened"] = true;
    }
}

http::Response AllOutputs(const runs::Snapshot& run, const ReadFirst& read) {
    const json::Object answer = Describe(run);
    TextFile file;
    const auto write_outputs = [&](const json::Object& app, std::int64_t earlier) {
        WriteList(file, [&](const auto& add) {
            // The stored outputs must come first to keep the order of the passes: with earlier 3
            // and two outputs in the snapshot, elements 0 to 2 come from read, 3 and 4 from the
            // snapshot.
            read(json::To<std::string>(app.at("instId")), static_cast<std::size_t>(earlier), add);
            for (const json::Value& output : app.at("runtime").at("output").as_array()) add(json::Text(output));
        });
    };
    // The "[" comes with the first node. The get route calls AllOutputs only if some node has
    // earlier outputs, so there is at least one.
    const auto write_apps = [&] {
        std::string_view separator = "[";
        for (std::size_t node = 0; const json::Value& value : answer.at("apps").as_array()) {
            const json::Object& app = value.as_object();
            const std::int64_t earlier = run.earlier[node++];
            file << separator;
            separator = ",";
            // Such a node is complete in the snapshot and goes out whole. For the others only the
            // output inside runtime is replaced, and all other members are copied.
            if (earlier == 0) file << json::Text(value);
            else
                Write(file, app, "runtime", [&] {
                    Write(file, app.at("runtime").as_object(), "output", [&] { write_outputs(app, earlier); });
                });
        }
        file << "]";
    };
    file << R"({"response":)";
    Write(file, answer, "apps", write_apps);
    file << "}\n";
    http::Response response = JsonHead();
    response.file = std::make_shared<http::FileBody>(std::move(file).Take());
    return response;
}

// The body is put in unchanged, so it has to be JSON text already: {"output":1} becomes
// {"response":{"output":1}} and a line break.
http::Response JsonResponse(std::string body) {
    http::Response response = JsonHead();
    response.body = R"({"response":)" + std::move(body) + "}\n";
    return response;
}

}  // namespace api
