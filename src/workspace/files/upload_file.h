#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workspace {

// A file that somebody has uploaded, known by the digest of its content.
struct UploadFile {
    static constexpr int kMaxName = 200;

    std::int64_t id = 0;
    std::string fileId;
    std::string project;
    std::string user;
    std::string name;     // as it was sent
    std::string content;  // where it lies: "space/<project>/knowledge/<file>"
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(UploadFile, (), (id, fileId, project, user, name, content, createAt))

}  // namespace workspace
