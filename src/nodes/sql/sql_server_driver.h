#pragma once

#include <span>
#include <string>
#include <string_view>

#include "nodes/sql/sql_connection.h"

// SQL Server's driver, FreeTDS, aborts its process on an answer that it doesn't understand, and can't be interrupted.
// So it runs in a copy of this program, one for each connection. That copy gets an Account, then a Question,
// and gives an Answer to each.
namespace nodes::sql::driver {

// The argument that turns this program into the driver.
inline constexpr std::string_view kArgument = "--sql-server-driver";

struct Question {
    std::string text;
    std::vector<std::string> values;
};
BOOST_DESCRIBE_STRUCT(Question, (), (text, values))

struct Answer {
    std::string error;         // "" when there was none
    bool nobodyThere = false;  // the error: there was no connection
    json::Value rows;          // null when there is no table
    Changes changes;
};
BOOST_DESCRIBE_STRUCT(Answer, (), (error, nobodyThere, rows, changes))

// Never returns when the arguments start this process as the driver. Call it first in main.
void Serve(std::span<const char* const> arguments);

}  // namespace nodes::sql::driver
