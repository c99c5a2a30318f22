// A film of 10,000 lines translated by a service that takes its time, against the same requests sent one by
// one.
#include <chrono>

#include <fmt/format.h>

#include "net/http.h"
#include "service/service.h"
#include "translation/translate.h"

using namespace std::chrono_literals;

namespace {

template <class Work>
double seconds(Work&& work)
{
    auto start = std::chrono::steady_clock::now();
    work();
    return (std::chrono::steady_clock::now() - start) / 1.0s;
}

// What our program asked, asked again without looking at the answers.
void ask_again(const std::string& address, const std::string& token,
               const std::vector<ReceivedRequest>& requests)
{
    const HttpClient client({});
    const HttpHeaders headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}};
    for (const ReceivedRequest& request : requests) {
        auto started = client.send({.method = "POST",
                                    .url = address + "/api/translate/async",
                                    .headers = headers,
                                    .body = request.body});
        Json task = parse_json(started.value().body).value();
        (void)client.send({.url = address + "/api/translate/events/" + task["task_id"].get<std::string>(),
                           .headers = headers});
    }
}

}

int main()
{
    Service service;
    service.delay("", 100ms); // each request
    std::vector<std::string> lines;
    for (int i = 0; i < 10'000; i++)
        lines.push_back(fmt::format("This is what somebody says in line {} of a very long film", i));
    std::vector<GlossaryEntry> glossary;
    for (int i = 0; i < 500; i++)
        glossary.push_back({fmt::format("line {}", i * 7), fmt::format("Zeile {}", i * 7)});
    std::string token = service.sign_in("ann@example.org");
    TranslationClient client{.backend_url = service.address(), .token = token};

    double ours = seconds([&] { (void)translate_cue_texts(client, lines, {"en", "de", glossary}, {}, {}); });
    double bare = seconds([&] { ask_again(service.address(), token, service.requests("translate/async")); });
    fmt::print("10,000 lines: {:.2f} s, the requests alone {:.2f} s: {:.2f} times\n", ours, bare,
               ours / bare);
}
