// A stand-in of the maker's service, over real HTTP on the loopback address.
//
//     Service service;
//     ::setenv("LUMASTRA_BACKEND_URL", service.address().c_str(), 1);
//     service.add_account("ann@example.org", "Secret12");
//     service.answer("user_info", 503, "busy"); // until mend()
//
// The verification code of every account is "123456". Speech is a tone. Corrections come back as "text
// (corrected)", translations as wording.h makes them. A path is what follows "/api/"; requests() and the
// faults take an empty one for all.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "service/model_habits.h"
#include "support/certificate.h"

struct ReceivedRequest {
    std::string method, path;
    std::map<std::string, std::string> query;
    std::string authorization, content_type, body;
    Json json() const { return parse_json(body).value_or(Json()); }
};

class Service
{
public:
    explicit Service(int port = 0);            // 0: the system chooses
    explicit Service(Certificate certificate); // speaks TLS, as "localhost"
    ~Service();
    Service(const Service&) = delete;
    Service& operator=(const Service&) = delete;

    // "HTTP://127.0.0.1:<port>", in capital letters, because the settings turn "http://" to https; with a
    // certificate "https://localhost:<port>".
    std::string address() const;

    void add_account(const std::string& email, const std::string& password, const std::string& nickname = "");
    std::string sign_in(const std::string& email); // a token for this account
    std::vector<ReceivedRequest> requests(std::string_view path = "") const;

    // What goes wrong, until mend().
    void answer(const std::string& path, int status, const std::string& body);
    void delay(const std::string& path, std::chrono::milliseconds time); // then answers as usual
    void fall_silent(const std::string& path);                           // takes requests, never answers
    void end_streams_early();      // the event streams of tasks stop amid the result
    void break_streams(int count); // so many of them lose their connection
    // Makes the result of each task, a JSON object of texts by their keys, as it is sent.
    void write_results(std::function<std::string(const Json& result)> write);
    void answer_with(ModelHabits habits); // ... as a language model does
    void go_away();                       // refuses connections until come_back()
    void come_back();
    void mend();

private:
    struct Account {
        std::string password, nickname, avatar = "bear-01.png";
    };
    struct Fault {
        int status = 0; // 0: answers as usual
        std::string body;
        std::chrono::milliseconds delay{0};
        bool silent = false;
    };
    struct Reply {
        int status = 200;
        Json body;
        std::string event_stream = {}; // in place of the body
        std::string audio = {};        // the same
        bool breaks = false;           // the connection does, behind the stream
        std::string location = {};     // of a redirect
    };
    struct Server;
    using Handler = std::function<Reply(const ReceivedRequest& request, const std::string& email)>;
    enum class Login { Needed, NotNeeded };

    void add_routes(Server& server);
    void add_account_routes(Server& server);
    void add_task_routes(Server& server);
    void add_project_routes(Server& server);
    void add_voice_routes(Server& server);
    void route(Server& server, const char* method, const char* pattern, Login login, Handler handler);
    void set_fault(const std::string& path, Fault fault);
    // Waits out delays and silence; the reply of a fault that has one.
    std::unique_ptr<Fault> suffer_fault(const std::string& path);
    std::string new_token(const std::string& email);
    Reply start_task(const Json& order);
    Reply control(const Json& order);
    static Reply refusal(int status, const std::string& code, const std::string& message);

    mutable std::recursive_mutex m_lock; // guards all below
    std::condition_variable_any m_changed;
    std::map<std::string, Account> m_accounts;          // by e-mail
    std::map<std::string, std::string> m_tokens;        // to the e-mail
    std::map<std::string, std::string> m_browser_codes; // to the e-mail
    std::map<std::string, std::string> m_tasks;         // to the result
    std::set<std::string> m_polled;                     // tasks that were asked for
    std::map<std::string, Fault, std::less<>> m_faults; // by path
    std::vector<ReceivedRequest> m_requests;
    bool m_end_streams_early = false;
    int m_streams_to_break = 0;
    std::function<std::string(const Json&)> m_write_result;
    std::optional<ModelHabits> m_habits;
    bool m_leaving = false;
    int m_port = 0;
    std::optional<Certificate> m_certificate;
    std::unique_ptr<Server> m_server; // none while away
};
