#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// How many runs of a workflow ended with a status on one day.
struct DailyExecCount {
    std::int64_t id = 0;
    std::string user;
    std::string project;
    std::int64_t workflowId = 0;
    std::string engine;
    std::string status;
    std::int64_t count = 0;
    std::string date;  // local: "2025-03-09"
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DailyExecCount, (),
                      (id, user, project, workflowId, engine, status, count, date, createAt, updateAt))

// How many runs of a workflow were called from a country on one day.
struct DailyCountryCount {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = 0;
    std::string country;
    std::int64_t count = 0;
    std::string date;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DailyCountryCount, (), (id, project, workflowId, country, count, date, createAt, updateAt))

// The same for cities, which stand for provinces.
struct DailyProvinceCount {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = 0;
    std::string province;
    std::int64_t count = 0;
    std::string date;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DailyProvinceCount, (), (id, project, workflowId, province, count, date, createAt, updateAt))

// How often a node of a workflow ran.
struct AppInstCount {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string instIdMd5;  // a node's id may be longer than an index allows
    std::int64_t count = 0;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AppInstCount, (), (id, workflowId, instIdMd5, count))

// The last batch of counts that a process has stored. It tells whether a commit with an unknown outcome happened.
struct CountBatch {
    std::int64_t id = 0;
    std::string writer;
    std::int64_t batch = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(CountBatch, (), (id, writer, batch, createAt, updateAt))

}  // namespace runs
