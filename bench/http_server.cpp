// The bare HTTP server answering a small JSON request: the ground on which other figures stand.
//     bench_http_server [port]
//     wrk -t4 -c64 -d5 -s post.lua http://127.0.0.1:PORT/task
#include <cstdlib>
#include <iostream>

#include "base/json/json.h"
#include "base/workers.h"
#include "http/server.h"

struct Task {
    std::int64_t id = 0;
    std::string name;
    double score = 0;
};
BOOST_DESCRIBE_STRUCT(Task, (), (id, name, score))

int main(int count, char** arguments) {
    base::Workers workers("workers", 64);
    http::Server server({}, workers, [](http::Request request, http::Answer answer) {
        auto task = json::To<Task>(json::Parse(request.body));
        task.score *= 2;
        http::Response response;
        response.headers.Add("Content-Type", "application/json");
        response.body = json::Text(json::ToValue(task));
        answer.Send(std::move(response));
    });
    const int port = count > 1 ? std::atoi(arguments[1]) : 0;
    std::cout << "http://127.0.0.1:" << server.Listen(static_cast<std::uint16_t>(port), 0, 0) << std::endl;
    server.Start();
    std::cin.get();  // runs until its input ends
}
