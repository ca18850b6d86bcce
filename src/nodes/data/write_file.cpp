#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "engine/parameters/parameters.h"
#include "nodes/data/project_file.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "workspace/bundle.h"
#include "workspace/files/project_files.h"

namespace nodes {
namespace {

// Writes a text, or a file that another node has fetched, into a file of the project, adds it there, or deletes the
// file.
class WriteFile final : public ProjectFileNode {
public:
    using ProjectFileNode::ProjectFileNode;

    engine::Outcome Run() override {
        if (operation_ != "overwrite" && operation_ != "append" && operation_ != "delete")
            return Fail("invalid operation");
        const std::string content = operation_ == "delete" ? "" : Content();
        const state::LockHandle held = LockFile();
        if (operation_ == "delete") {
            files_.RemoveFile(Project(), name_);
            return Done(Output(0, Deleted()));
        }
        if (operation_ == "append") files_.AppendToFile(Project(), name_, content);
        else files_.UpdateFileContent(Project(), name_, content);
        return Done(Output(content.size(), Written()));
    }

private:
    static json::Object Output(std::size_t written, json::Object file) {
        file.emplace("written", written);
        return file;
    }

    std::string Content() const {
        if (LacksValue())
            base::ThrowInvalid("nothing to write: the inserted value is missing", base::Because("empty").At("content"));
        if (IsFile()) return base::FromBase64(Settings().Trimmed("content"));
        std::string content = Settings().Text("content");
        if (Settings().Flag("add_newline")) content += '\n';
        const std::string encoding = Settings().Text("encoding");
        if (encoding == "utf8") return base::ToUtf8(content);
        if (encoding != "base64") base::ThrowInvalid("invalid encoding");
        std::string encoded = base::Base64(content);
        encoded.erase(encoded.find_last_not_of('=') + 1);
        return encoded;
    }

    // Whether the content is nothing but a value that there isn't. It would replace a good file by an empty one.
    bool LacksValue() const {
        const workflows::Template* const content = engine::TemplateOf(Node(), "content");
        if (!content) return false;
        const auto is_blank = [](const auto& piece) { return piece.isExpression || base::Trim(piece.text).empty(); };
        const auto is_missing = [](const engine::Found& value) { return value.isMissing || !value.text; };
        return std::ranges::all_of(content->pieces, is_blank) &&
               std::ranges::all_of(FoundValuesOf(*content), is_missing);
    }

    // Whether the content is nothing but a `body` with an `encoding` beside it, by which nodes hand on what is no text.
    bool IsFile() const {
        constexpr std::string_view kBody = ".body";
        const std::string written = engine::Settings(App().parameters).Trimmed("content");
        workflows::Template value = workflows::ParseTemplate(written);
        if (!value.IsWhole() || !value.pieces[0].text.ends_with(kBody)) return false;
        std::string& path = value.pieces[0].text;
        path.replace(path.size() - kBody.size(), kBody.size(), ".encoding");
        return ValuesOf(value).front() == "base64";
    }
};

}  // namespace

void AddWriteFile(engine::Factory& factory, const Services& services) {
    factory.Add<WriteFile>("write-file", services.workspace, services.scripts.runner);
}

}  // namespace nodes
