/*
 * Parses the setting "content" into a table and, holding the file's lock, replaces the project's
 * CSV file with it or adds its rows; a deletion takes the lock too but needs no content. Parsing
 * comes before locking, so bad input fails without touching the file or holding up other runs.
 */
#include "nodes/data/csv_table.h"
#include "nodes/data/project_file.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "workspace/bundle.h"
#include "workspace/files/project_files.h"

namespace nodes {
namespace {

// Writes records into a CSV file of the project, or adds them there.
class JsonToCsv final : public ProjectFileNode {
public:
    JsonToCsv(const engine::NodeSetup& setup, const workspace::Bundle& workspace, const scripts::Runner& scripts)
        : ProjectFileNode(setup, workspace, scripts, ".csv") {}

    engine::Outcome Run() override {
        if (operation_ == "delete") {
            const state::LockHandle held = LockFile();
            files_.RemoveFile(Project(), name_);
            return Done(Deleted());
        }
        const CsvTable table = ReadContent();
        if (operation_ != "overwrite" && operation_ != "append") return Fail("invalid operation");
        const state::LockHandle held = LockFile();
        if (operation_ == "append") Append(table);
        else files_.UpdateFileContent(Project(), name_, table.File());
        return Done(Written());
    }

private:
    CsvTable ReadContent() const {
        if (Settings().Trimmed("content").empty())
            base::ThrowInvalid("nothing to write: there are no records", base::Because("empty").At("content"));
        return CsvTable::FromJson(Settings().Text("content"));
    }

    // A new file begins with the names of the columns. Rows for one that is there follow its own.
    void Append(const CsvTable& table) const {
        constexpr std::size_t kMaxHeader = 1 << 20;
        const auto file = files_.FolderOf(Project()).Open(files_.ResolveProjectFilePath(name_));
        // A file that isn't there gives an empty text, so a null `start` can only mean a failed
        // read.
        const auto start = file ? file->file.ReadAt(0, kMaxHeader) : std::string();
        if (!start) base::ThrowInternal("the file can't be read");
        const std::vector<std::string> columns = ReadCsvHeader(*start);
        if (columns.empty()) return files_.UpdateFileContent(Project(), name_, table.File());
        // The rows are laid out by the file's columns, not the table's own.
        const std::string rows = table.RowsFor(columns);
        // Columns were found, so the file exists and has a last byte to look at. If it ends in
        // "1,2" without a line break, the new row "3,4" would otherwise continue that line as
        // "1,23,4".
        const bool ends_within_line = file->file.ReadAt(file->size - 1, 1) != "\n";
        if (!rows.empty()) files_.AppendToFile(Project(), name_, (ends_within_line ? "\n" : "") + rows);
    }
};

}  // namespace

void AddJsonToCsv(engine::Factory& factory, const Services& services) {
    factory.Add<JsonToCsv>("json-to-csv", services.workspace, services.scripts.runner);
}

}  // namespace nodes
