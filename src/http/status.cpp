/*
 * Takes the reason phrase from Beast's table; an unknown number yields a placeholder, not an
 * error.
 */
#include "http/status.h"

#include <boost/beast/http/status.hpp>

namespace http {

std::string_view StatusText(int status) {
    return boost::beast::http::obsolete_reason(boost::beast::http::int_to_status(static_cast<unsigned>(status)));
}

}  // namespace http
