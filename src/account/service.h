// Requests to the maker's service: one JSON request, one JSON reply, or one error text for the front-end.
//
// `path` is relative to "<service address>/api/": "user_info", "avatar/current". Refused before anything is
// sent: an empty path, one that begins with a slash, one that holds ".." or "://".
//
//     std::optional<std::string> token = load_auth_token();
//     if (!token)
//         return not_logged_in();
//     Json info = TRY(backend_get_json("user_info", *token));
//
// A status outside 200 to 299 gives "Backend error (<status>): <body>", without a code.
#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "net/http.h"

Result<Json> backend_get_json(std::string_view path, std::string_view token, std::stop_token stop = {});
Result<Json> backend_put_json(std::string_view path, std::string_view token, const Json& body,
                              std::stop_token stop = {});

// GET and POST are sent again when no reply came, up to three times in all. A request that must not take
// effect twice is sent once.
enum class Attempts { Three, Once };
Result<Json> backend_post_json(std::string_view path, std::string_view token, const Json& body,
                               Attempts attempts = Attempts::Three, std::stop_token stop = {});

// Without a login, once. A reply whose `success` is false counts as an error too.
Result<Json> backend_post_public_json(std::string_view path, const Json& body, std::stop_token stop = {});

// The one header "Authorization: Bearer <token>"; fails when the token holds a control character.
Result<HttpHeaders> bearer_auth_headers(std::string_view token);

// `return not_logged_in();`: [ERR_AUTH_REQUIRED] Not logged in
std::unexpected<ErrorText> not_logged_in();

std::string backend_api_url(std::string_view path);         // "<service address>/api/<path>"
void set_json_body(HttpRequest& request, const Json& body); // and its Content-Type

// The code with which the service refused. All that is logged where a password was sent: the rest of the
// reply may quote it, in whatever spelling.
std::string code_in_reply(const HttpResponse& reply);
// The reply's body for calls without one; every text that was sent is taken out.
std::string reply_for_log(const HttpRequest& request, const HttpResponse& reply);

// For callers that send on their own; each client keeps its connections.
const HttpClient& backend_http_client(); // 10 s to connect, 10 s in all
const HttpClient& tts_http_client();     // 10 s to connect, 60 s in all
const HttpClient& log_http_client();     // 5 s in all
