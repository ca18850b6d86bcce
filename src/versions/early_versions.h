#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/record.h"

namespace storage {
class Databases;
}

namespace versions {

// One of the first releases, from before there was a changelog.
struct ProductVersion {
    std::int64_t id = 0;
    std::string version;
    std::string desc;  // "(1) ...", one feature a line
    std::string publishDate;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ProductVersion, (), (id, version, desc, publishDate, createAt))

std::vector<storage::Table> Tables();

// Stores those that the database lacks.
void InitProductVersion(storage::Databases& databases);
// The newest first.
std::vector<ProductVersion> GetVersionList(storage::Databases& databases);

}  // namespace versions
