#include "net/url.h"

#include <memory>

#include <curl/curl.h>

#include "base/text.h"

std::optional<Url> parse_url(std::string_view text)
{
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> handle(curl_url(), curl_url_cleanup);
    if (curl_url_set(handle.get(), CURLUPART_URL, std::string(text).c_str(),
                     CURLU_NON_SUPPORT_SCHEME | CURLU_NO_AUTHORITY) != CURLUE_OK)
        return {};
    auto part = [&](CURLUPart which) {
        char* value = nullptr;
        if (curl_url_get(handle.get(), which, &value, 0) != CURLUE_OK)
            return std::string();
        std::string copy(value);
        curl_free(value);
        return copy;
    };
    return Url{ascii_lower(part(CURLUPART_SCHEME)),
               part(CURLUPART_USER),
               part(CURLUPART_PASSWORD),
               part(CURLUPART_HOST),
               part(CURLUPART_PORT),
               part(CURLUPART_PATH),
               part(CURLUPART_QUERY),
               part(CURLUPART_FRAGMENT),
               part(CURLUPART_URL)};
}

std::string mask_url_credentials(std::string_view text)
{
    std::string masked;
    while (true) {
        std::size_t begin = text.find("//");
        if (begin == std::string_view::npos)
            return masked.append(text);
        begin += 2;
        masked.append(text.substr(0, begin));
        text.remove_prefix(begin);
        std::string_view authority = text.substr(0, text.find_first_of("/?# \t\r\n\"'<>"));
        if (std::size_t at = authority.rfind('@'); at != std::string_view::npos) {
            masked.append("[FILTERED]");
            text.remove_prefix(at);
        }
    }
}
