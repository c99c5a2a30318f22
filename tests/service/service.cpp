#include "service/service.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <thread>

#include <httplib.h>

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"
#include "service/wording.h"

using namespace std::chrono_literals;

struct Service::Server {
    std::unique_ptr<httplib::Server> http;
    std::jthread thread;
};

Service::Service(int port) : m_port(port)
{
    come_back();
}

Service::Service(Certificate certificate) : m_certificate(std::move(certificate))
{
    come_back();
}

Service::~Service()
{
    go_away();
}

void Service::come_back()
{
    if (m_server)
        return;
    m_leaving = false;
    m_server = std::make_unique<Server>();
    if (m_certificate)
        m_server->http =
            std::make_unique<httplib::SSLServer>(m_certificate->file.c_str(), m_certificate->key.c_str());
    else
        m_server->http = std::make_unique<httplib::Server>();
    httplib::Server& http = *m_server->http;
    http.new_task_queue = [] { return new httplib::ThreadPool(32); }; // silence keeps a thread
    http.set_keep_alive_max_count(1);                                 // an open connection delays the end
    add_routes(*m_server);
    if (m_port == 0)
        m_port = http.bind_to_any_port("127.0.0.1");
    else if (!http.bind_to_port("127.0.0.1", m_port))
        throw std::runtime_error(fmt::format("port {} is taken", m_port));
    m_server->thread = std::jthread([&http] { http.listen_after_bind(); });
    while (!http.is_running())
        std::this_thread::sleep_for(1ms);
}

void Service::go_away()
{
    if (!m_server)
        return;
    {
        std::lock_guard lock(m_lock);
        m_leaving = true;
    }
    m_changed.notify_all();
    m_server->http->stop();
    m_server->thread.join();
    m_server.reset();
}

std::string Service::address() const
{
    return fmt::format("{}:{}", m_certificate ? "https://localhost" : "HTTP://127.0.0.1", m_port);
}

std::vector<ReceivedRequest> Service::requests(std::string_view path) const
{
    std::lock_guard lock(m_lock);
    std::vector<ReceivedRequest> found;
    for (const ReceivedRequest& request : m_requests)
        if (path.empty() || request.path == path)
            found.push_back(request);
    return found;
}

// Faults

void Service::set_fault(const std::string& path, Fault fault)
{
    std::lock_guard lock(m_lock);
    m_faults.insert_or_assign(path, std::move(fault));
}
void Service::answer(const std::string& path, int status, const std::string& body)
{
    set_fault(path, {.status = status, .body = body});
}
void Service::delay(const std::string& path, std::chrono::milliseconds time)
{
    set_fault(path, {.delay = time});
}
void Service::fall_silent(const std::string& path)
{
    set_fault(path, {.silent = true});
}
void Service::end_streams_early()
{
    std::lock_guard lock(m_lock);
    m_end_streams_early = true;
}
void Service::break_streams(int count)
{
    std::lock_guard lock(m_lock);
    m_streams_to_break = count;
}
void Service::write_results(std::function<std::string(const Json& result)> write)
{
    std::lock_guard lock(m_lock);
    m_write_result = std::move(write);
}
void Service::answer_with(ModelHabits habits)
{
    std::lock_guard lock(m_lock);
    m_habits = habits;
}
void Service::mend()
{
    {
        std::lock_guard lock(m_lock);
        m_faults.clear();
        m_end_streams_early = false;
        m_streams_to_break = 0;
        m_write_result = nullptr;
        m_habits.reset();
    }
    m_changed.notify_all();
}

std::unique_ptr<Service::Fault> Service::suffer_fault(const std::string& path)
{
    std::unique_lock lock(m_lock);
    auto fault = m_faults.find(path);
    if (fault == m_faults.end())
        fault = m_faults.find("");
    if (fault == m_faults.end())
        return nullptr;
    auto copy = std::make_unique<Fault>(fault->second);
    auto is_over = [this] { return m_leaving || m_faults.empty(); };
    if (copy->silent)
        m_changed.wait(lock, is_over);
    else
        m_changed.wait_for(lock, copy->delay, is_over);
    return copy->status ? std::move(copy) : nullptr;
}

// Requests

Service::Reply Service::refusal(int status, const std::string& code, const std::string& message)
{
    return {.status = status, .body = {{"success", false}, {"error_code", code}, {"error", message}}};
}

void Service::route(Server& server, const char* method, const char* pattern, Login login, Handler handler)
{
    auto serve = [this, login, handler](const httplib::Request& http, httplib::Response& response) {
        ReceivedRequest request{.method = http.method,
                                .path = http.path.substr(std::string_view("/api/").size()),
                                .query = {http.params.begin(), http.params.end()},
                                .authorization = http.get_header_value("Authorization"),
                                .content_type = http.get_header_value("Content-Type"),
                                .body = http.body};
        {
            std::lock_guard lock(m_lock);
            m_requests.push_back(request);
        }
        if (auto fault = suffer_fault(request.path)) {
            response.status = fault->status;
            response.set_content(fault->body, "application/json");
            return;
        }
        std::lock_guard lock(m_lock);
        auto token = m_tokens.find(
            request.authorization.substr(0, 7) == "Bearer " ? request.authorization.substr(7) : "");
        Reply reply = refusal(401, "ERR_TOKEN_INVALID", "Invalid or expired token");
        if (token != m_tokens.end() || login == Login::NotNeeded)
            reply = handler(request, token == m_tokens.end() ? "" : token->second);
        response.status = reply.status;
        if (!reply.location.empty())
            response.set_redirect(reply.location);
        else if (!reply.audio.empty())
            response.set_content(reply.audio, "audio/mpeg");
        else if (reply.breaks) // without the end that a whole reply has
            response.set_chunked_content_provider(
                "text/event-stream", [stream = reply.event_stream](std::size_t at, httplib::DataSink& sink) {
                    return at == 0 && sink.write(stream.data(), stream.size());
                });
        else if (!reply.event_stream.empty())
            response.set_content(reply.event_stream, "text/event-stream");
        else
            response.set_content(json_text(reply.body), "application/json");
    };
    std::string path = fmt::format("/api/{}", pattern);
    std::string_view name = method;
    if (name == "GET")
        server.http->Get(path, serve);
    else if (name == "PUT")
        server.http->Put(path, serve);
    else if (name == "DELETE")
        server.http->Delete(path, serve);
    else
        server.http->Post(path, serve);
}

void Service::add_routes(Server& server)
{
    add_account_routes(server);
    add_task_routes(server);
    add_project_routes(server);
    add_voice_routes(server);
    route(server, "POST", "client-log", Login::NotNeeded, [](const ReceivedRequest&, const std::string&) {
        return Reply{.body = {{"success", true}}};
    });
    // For scripts that drive the program beside the real window.
    server.http->Post("/control", [this](const httplib::Request& http, httplib::Response& response) {
        response.set_content(json_text(control(parse_json(http.body).value_or(Json())).body),
                             "application/json");
    });
}

// Speech

namespace {

// 80 ms for each character, as a WAV file.
std::string spoken(std::string_view text)
{
    constexpr std::uint32_t RATE = 24000;
    std::string data;
    for (std::uint32_t i = 0; i < text.size() * RATE * 8 / 100; ++i) {
        auto sample = static_cast<std::int16_t>(12000 * std::sin(i * 2 * std::numbers::pi * 300 / RATE));
        data.append(reinterpret_cast<const char*>(&sample), sizeof sample);
    }
    auto number = [](std::uint32_t value) {
        return std::string(reinterpret_cast<const char*>(&value), sizeof value);
    };
    const std::string one_channel_16_bits("\1\0\1\0", 4), frame("\2\0\20\0", 4);
    return "RIFF" + number(static_cast<std::uint32_t>(data.size()) + 36) + "WAVEfmt " + number(16) +
           one_channel_16_bits + number(RATE) + number(RATE * 2) + frame + "data" +
           number(static_cast<std::uint32_t>(data.size())) + data;
}

}

void Service::add_voice_routes(Server& server)
{
    route(server, "POST", "tts/professional", Login::Needed,
          [](const ReceivedRequest& request, const std::string&) {
              return Reply{.audio = spoken(member_or(request.json(), "text", ""))};
          });
    route(
        server, "GET", "tts/bytedance-voices", Login::Needed, [](const ReceivedRequest&, const std::string&) {
            Json voices = Json::array();
            for (auto [id, name, gender, language] : {std::array{"zh_lin", "Lin", "female", "zh"},
                                                      {"zh_chen", "Chen", "male", "zh"},
                                                      {"en_grace", "Grace", "female", "en"}})
                voices.push_back(
                    {{"speaker_id", id}, {"display_name", name}, {"gender", gender}, {"language", language}});
            return Reply{.body = {{"success", true}, {"voices", voices}}};
        });
    route(
        server, "POST", "tts/bytedance-preview", Login::Needed,
        [](const ReceivedRequest&, const std::string&) { return Reply{.audio = spoken("a short sample")}; });
}

// {"answer": path, "status": 500, "body": "..."}, {"delay": path, "ms": 3000}, {"silence": path},
// {"habits": {"most_lines": 41, "joins": true}}, {"mend": true}, {"requests": path}
Service::Reply Service::control(const Json& order)
{
    if (order.contains("answer"))
        answer(order["answer"], order.value("status", 500), order.value("body", ""));
    if (order.contains("delay"))
        delay(order["delay"], std::chrono::milliseconds(order.value("ms", 1000)));
    if (order.contains("silence"))
        fall_silent(order["silence"]);
    if (order.contains("habits")) {
        const Json& habits = order["habits"];
        answer_with({.most_lines = habits.value("most_lines", std::size_t{0}),
                     .joins = habits.value("joins", false),
                     .merges_numbers = habits.value("merges_numbers", false),
                     .echoes = habits.value("echoes", std::size_t{0}),
                     .is_careless = habits.value("is_careless", false)});
    }
    if (order.contains("mend"))
        mend();
    Json list = Json::array();
    if (order.contains("requests"))
        for (const ReceivedRequest& request : requests(order["requests"].get<std::string>()))
            list.push_back({{"method", request.method},
                            {"path", request.path},
                            {"body", request.body},
                            {"signed_in", !request.authorization.empty()}});
    return {.body = list};
}

// Accounts

void Service::add_account(const std::string& email, const std::string& password, const std::string& nickname)
{
    std::lock_guard lock(m_lock);
    m_accounts[email] = {.password = password, .nickname = nickname};
}

std::string Service::sign_in(const std::string& email)
{
    std::lock_guard lock(m_lock);
    return new_token(email);
}

// Of the form of a real one, valid for 30 days; nobody checks the signature.
std::string Service::new_token(const std::string& email)
{
    auto part = [](std::string_view text) {
        std::string encoded = replace_all(replace_all(base64_encode(text), "+", "-"), "/", "_");
        return encoded.substr(0, encoded.find('='));
    };
    auto expiry = std::chrono::system_clock::now() + std::chrono::days(30);
    Json claims = {{"sub", email}, {"exp", std::chrono::system_clock::to_time_t(expiry)}};
    std::string token =
        fmt::format("{}.{}.{}", part(R"({"alg":"HS256"})"), part(json_text(claims)), part(random_bytes(32)));
    m_tokens[token] = email;
    return token;
}

void Service::add_account_routes(Server& server)
{
    auto success = [] { return Reply{.body = {{"success", true}}}; };
    route(server, "POST", "login", Login::NotNeeded,
          [this](const ReceivedRequest& request, const std::string&) {
              std::string email = member_or(request.json(), "email", "");
              auto account = m_accounts.find(email);
              if (account == m_accounts.end() ||
                  account->second.password != member_or(request.json(), "password", ""))
                  return refusal(401, "ERR_INVALID_EMAIL_OR_PASSWORD", "Invalid email or password");
              return Reply{.body = {{"success", true},
                                    {"token", new_token(email)},
                                    {"email_verified", true},
                                    {"user", {{"email", email}, {"nickname", account->second.nickname}}}}};
          });
    route(server, "POST", "send-verification-code", Login::NotNeeded,
          [success](const ReceivedRequest&, const std::string&) { return success(); });
    route(server, "POST", "register", Login::NotNeeded,
          [this, success](const ReceivedRequest& request, const std::string&) {
              Json body = request.json();
              std::string email = member_or(body, "email", "");
              if (m_accounts.contains(email))
                  return refusal(409, "ERR_EMAIL_ALREADY_REGISTERED", "Email already registered");
              if (member_or(body, "verification_code", "") != "123456")
                  return refusal(400, "ERR_INVALID_CODE", "Incorrect verification code");
              add_account(email, member_or(body, "password", ""), member_or(body, "nickname", ""));
              return success();
          });
    route(server, "POST", "reset-password", Login::NotNeeded,
          [this, success](const ReceivedRequest& request, const std::string&) {
              Json body = request.json();
              auto account = m_accounts.find(member_or(body, "email", ""));
              if (account == m_accounts.end() || member_or(body, "code", "") != "123456")
                  return refusal(400, "ERR_INVALID_CODE", "Incorrect verification code");
              account->second.password = member_or(body, "new_password", "");
              std::erase_if(m_tokens, [&](const auto& token) { return token.second == account->first; });
              return success();
          });
    route(server, "GET", "user_info", Login::Needed,
          [this](const ReceivedRequest&, const std::string& email) {
              const Account& account = m_accounts[email];
              return Reply{
                  .body = {{"success", true},
                           {"user_info",
                            {{"email", email}, {"nickname", account.nickname}, {"avatar", account.avatar}}}}};
          });
    route(server, "PUT", "user/nickname", Login::Needed,
          [this](const ReceivedRequest& request, const std::string& email) {
              std::string& nickname = m_accounts[email].nickname;
              nickname = member_or(request.json(), "nickname", "");
              return Reply{.body = {{"success", true}, {"nickname", nickname}}};
          });
    route(server, "PUT", "avatar/current", Login::Needed,
          [this, success](const ReceivedRequest& request, const std::string& email) {
              m_accounts[email].avatar = member_or(request.json(), "avatar_value", "");
              return success();
          });
    route(server, "POST", "avatar/upload", Login::Needed,
          [this](const ReceivedRequest&, const std::string& email) {
              m_accounts[email].avatar = "/static/avatars/custom/1.png";
              return Reply{.body = {{"success", true}, {"avatar_value", m_accounts[email].avatar}}};
          });
    route(server, "POST", "change_password", Login::Needed,
          [this, success](const ReceivedRequest& request, const std::string& email) {
              Account& account = m_accounts[email];
              if (account.password != member_or(request.json(), "old_password", ""))
                  return refusal(400, "ERR_OLD_PASSWORD_INCORRECT", "Old password is incorrect");
              account.password = member_or(request.json(), "new_password", "");
              std::erase_if(m_tokens, [&](const auto& token) { return token.second == email; });
              return success();
          });
    route(server, "POST", "logout", Login::Needed,
          [this, success](const ReceivedRequest& request, const std::string&) {
              m_tokens.erase(request.authorization.substr(7));
              return success();
          });

    // The identity provider's own pages are left out: whoever comes is google@example.org.
    route(server, "GET", "oauth/([a-z]+)/start", Login::NotNeeded,
          [this](const ReceivedRequest& request, const std::string&) {
              std::string provider(split(request.path, '/')[1]);
              std::string email = provider + "@example.org";
              m_accounts.try_emplace(email, Account{.nickname = provider});
              std::string code = random_uuid();
              m_browser_codes[code] = email;
              return Reply{.status = 302,
                           .location = fmt::format("http://127.0.0.1:{}/callback?provider={}&code={}",
                                                   request.query.at("loopback_port"), provider, code)};
          });
    route(server, "POST", "oauth/exchange", Login::NotNeeded,
          [this](const ReceivedRequest& request, const std::string&) {
              auto code = m_browser_codes.extract(member_or(request.json(), "code", ""));
              if (!code)
                  return refusal(400, "ERR_OAUTH_EXCHANGE_INVALID", "Invalid or expired code");
              return Reply{
                  .body = {{"success", true}, {"token", new_token(code.mapped())}, {"email", code.mapped()}}};
          });

    route(server, "GET", "announcements/version", Login::Needed,
          [](const ReceivedRequest&, const std::string&) {
              return Reply{.body = {{"version", 1}}};
          });
    route(server, "GET", "announcements/latest", Login::Needed,
          [](const ReceivedRequest&, const std::string&) {
              Json english = {{"title", "Welcome"}, {"content", "A **stand-in** speaks."}};
              Json announcement = {{"version", 1}, {"updated_at", "2026-01-01"}};
              announcement["translations"]["en"] = english;
              return Reply{.body = {{"announcement", announcement}}};
          });
}

// Translation and correction

// Result keys are the line's own index in a translation, and its place from 1 in a correction.
Service::Reply Service::start_task(const Json& order)
{
    Json result = Json::object();
    std::vector<std::string> texts = member_or(order, "texts", std::vector<std::string>{});
    std::vector<int> indices = member_or(order, "indices", std::vector<int>{});
    std::vector<int> locked = member_or(order, "locked_indices", std::vector<int>{});
    std::vector<std::string> current = member_or(order, "reference_translations", std::vector<std::string>{});
    std::string language = member_or(order, "target_language", "");
    std::vector<GlossaryPair> glossary;
    for (const Json& term : member_or(order, "glossary", Json::array()))
        glossary.push_back({member_or(term, "source", ""), member_or(term, "target", "")});

    bool correct = member_or(order, "action", "") == "correct";
    for (std::size_t i = 0; i < texts.size(); ++i) {
        if (correct) {
            result[std::to_string(i + 1)] = texts[i] + " (corrected)";
            continue;
        }
        int line = i < indices.size() ? indices[i] : static_cast<int>(i);
        std::string text = stand_in_translation(texts[i], language, glossary);
        if (std::ranges::find(locked, line) != locked.end())
            text = current.at(i);
        else if (!current.empty())
            text = stand_in_translation(text, language, glossary); // a new wording
        result[std::to_string(line)] = text;
    }
    std::string id = random_uuid();
    m_tasks[id] = m_write_result ? m_write_result(result)
                  : m_habits     ? answer_as_model(order, result, *m_habits)
                                 : json_text(result);
    return {.body = {{"success", true}, {"task_id", id}}};
}

void Service::add_task_routes(Server& server)
{
    route(server, "POST", "translate/async", Login::Needed,
          [this](const ReceivedRequest& request, const std::string&) { return start_task(request.json()); });
    route(server, "GET", "translate/events/([^/]+)", Login::Needed,
          [this](const ReceivedRequest& request, const std::string&) {
              auto event = [](const char* name, const Json& data) {
                  return fmt::format("event: {}\ndata: {}\n\n", name, json_text(data));
              };
              std::string stream = ": a comment keeps the connection open\n\n";
              for (double progress : {0.1, 0.5, 0.9})
                  stream += event("progress", {{"progress", progress}, {"message", "Working"}});
              if (m_streams_to_break > 0) {
                  m_streams_to_break--;
                  return Reply{.event_stream = stream, .breaks = true};
              }
              const std::string& result = m_tasks[request.path.substr(request.path.rfind('/') + 1)];
              const std::string done = "event: done\ndata: {\"result\": " + result + "}\n\n";
              stream += done.substr(0, m_end_streams_early ? done.size() / 2 : done.size());
              return Reply{.event_stream = stream};
          });
    route(
        server, "GET", "translate/progress/([^/]+)", Login::Needed,
        [this](const ReceivedRequest& request, const std::string&) {
            std::string id = request.path.substr(request.path.rfind('/') + 1);
            if (m_polled.insert(id).second) // the result follows a moment later
                return Reply{.body = {{"status", "done"}}};
            return Reply{.body = {{"status", "done"}, {"result", parse_json(m_tasks[id]).value_or(Json())}}};
        });
}

// Reports about projects: taken and kept in requests().
void Service::add_project_routes(Server& server)
{
    auto take = [](const ReceivedRequest&, const std::string&) { return Reply{.body = {{"success", true}}}; };
    route(server, "POST", "projects/sync", Login::Needed, take);
    route(server, "POST", "projects/([^/]+)/(errors|operations)", Login::NotNeeded, take);
    route(server, "PUT", "projects/([^/]+)", Login::Needed, take);
    route(server, "DELETE", "projects/([^/]+)", Login::Needed, take);
}
