#include "base/crypto/crypto.h"
#include "base/text/utf8.h"
#include "nodes/data/project_file.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "workspace/bundle.h"
#include "workspace/files/project_files.h"

namespace nodes {
namespace {

// Writes a text into a file of the project, adds it there, or deletes the file.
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
    static json::Object Output(std::size_t written, const json::Object& file) {
        json::Object output{{"written", written}};
        output.insert(file.begin(), file.end());
        return output;
    }

    std::string Content() const {
        std::string content = Settings().Text("content");
        if (Settings().Flag("add_newline")) content += '\n';
        const std::string encoding = Settings().Text("encoding");
        if (encoding == "utf8") return base::ToUtf8(content);
        if (encoding != "base64") base::ThrowInvalid("invalid encoding");
        std::string encoded = base::Base64(content);
        encoded.erase(encoded.find_last_not_of('=') + 1);
        return encoded;
    }
};

}  // namespace

void AddWriteFile(engine::Factory& factory, const Services& services) {
    factory.Add<WriteFile>("write-file", services.workspace.files, services.scripts.runner);
}

}  // namespace nodes
