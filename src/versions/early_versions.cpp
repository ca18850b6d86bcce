/*
 * Keeps the releases listed here as rows of a table. InitProductVersion adds those that the table
 * lacks, and GetVersionList reads all rows, the highest id first.
 */
#include "versions/early_versions.h"

#include "storage/database.h"

namespace versions {
namespace {

struct Release {
    const char* version;
    const char* date;
    const char* features;
};
// Rows are inserted in this order and listed by falling id, so a newer release belongs at the end.
constexpr Release kReleases[] = {
    {"v0.1.0", "2026/12/26",
     "(1) Workflows are drawn in the browser and run on the server\n(2) Accounts, projects and their members"},
};

}  // namespace

storage::Layout ProductVersion::Table() {
    return {.table = "product_version",
            .lengths = {{"version", 30}, {"publish_date", 30}},
            .indexes = {storage::Unique("product_version_uniq", {"version"})}};
}

std::vector<storage::Table> Tables() { return {storage::TableOf<ProductVersion>()}; }

void InitProductVersion(storage::Databases& databases) {
    databases.Main().Write([](storage::Connection& connection) {
        for (const Release& release : kReleases) {
            // Makes it harmless to call this again. A version that is already stored keeps its
            // row, even if its text or date here has changed.
            if (connection.Count<ProductVersion>("where version=?", release.version) > 0) continue;
            ProductVersion row{.version = release.version, .desc = release.features, .publishDate = release.date};
            connection.Insert(row);
        }
    });
}

std::vector<ProductVersion> GetVersionList(storage::Databases& databases) {
    return databases.Main().Read(
        [](storage::Connection& connection) { return connection.Select<ProductVersion>("order by id desc"); });
}

}  // namespace versions
