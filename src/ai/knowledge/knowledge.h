#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace ai {

// The knowledge base of a project that one uploaded document makes.
struct Knowledge {
    static constexpr std::string_view kBuiltIn = "builtin-vec-db";

    std::int64_t id = 0;
    std::string user;
    std::string project;
    std::string name;
    std::string desc;
    std::string filename;        // as it was uploaded
    std::string collectionName;  // under which its store knows it
    std::string fileId;          // of the upload
    std::string filePath;        // its folder: "./space/<project>/knowledge/<collection>"
    std::string sep;
    std::int64_t chunkSize = 0;
    std::int64_t chunkOverlap = 0;
    std::int64_t topK = 0;
    double scoreThreshold = 0;
    std::string dbServer;  // of a Qdrant server
    std::string db;        // kBuiltIn: vectors lie in the folder
    std::string llmServer;
    std::string llmModel;
    std::int64_t llmCredId = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a new reading of its document leaves as it is.
    static constexpr std::string_view kStaying[] = {"user", "project", "name", "desc"};
};
BOOST_DESCRIBE_STRUCT(Knowledge, (),
                      (id, user, project, name, desc, filename, collectionName, fileId, filePath, sep, chunkSize,
                       chunkOverlap, topK, scoreThreshold, dbServer, db, llmServer, llmModel, llmCredId, createAt,
                       updateAt))

}  // namespace ai
