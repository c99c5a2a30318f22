#include "gtk/web_cookies.h"

#include "base/files.h"
#include "base/glib_handles.h"
#include "gtk/gtk_thread.h"

namespace {

std::string text_or_empty(const char* text)
{
    return text ? text : "";
}

WebCookie cookie_of(SoupCookie* cookie)
{
    GDateTime* expires = soup_cookie_get_expires(cookie);
    return {
        .name = text_or_empty(soup_cookie_get_name(cookie)),
        .value = text_or_empty(soup_cookie_get_value(cookie)),
        .domain = text_or_empty(soup_cookie_get_domain(cookie)),
        .path = text_or_empty(soup_cookie_get_path(cookie)),
        .secure = soup_cookie_get_secure(cookie) != 0,
        .http_only = soup_cookie_get_http_only(cookie) != 0,
        .expires = expires ? std::optional(g_date_time_to_unix(expires)) : std::nullopt,
    };
}

WebKitCookieManager* manager_of(WebKitWebContext* web)
{
    return webkit_website_data_manager_get_cookie_manager(webkit_web_context_get_website_data_manager(web));
}

using Answer = std::promise<Result<std::vector<WebCookie>>>;

void on_cookies(GObject* manager, GAsyncResult* result, gpointer data)
{
    std::unique_ptr<Answer> answer(static_cast<Answer*>(data));
    GError* error = nullptr;
    GList* list =
        webkit_cookie_manager_get_all_cookies_finish(WEBKIT_COOKIE_MANAGER(manager), result, &error);
    if (error) {
        GErrorHandle released(error);
        return answer->set_value(failure("{}", error->message));
    }
    std::vector<WebCookie> cookies;
    for (GList* item = list; item; item = item->next)
        cookies.push_back(cookie_of(static_cast<SoupCookie*>(item->data)));
    g_list_free_full(list, [](gpointer cookie) { soup_cookie_free(static_cast<SoupCookie*>(cookie)); });
    answer->set_value(std::move(cookies));
}

}

void keep_web_cookies(WebKitWebsiteDataManager* storage, const std::filesystem::path& file)
{
    std::error_code ignored;
    fs::create_directories(file.parent_path(), ignored);
    // They are as good as passwords: nobody else may read the file, from its first byte on.
    if (is_missing(file))
        (void)write_file(file, "", 0600);
    webkit_cookie_manager_set_persistent_storage(webkit_website_data_manager_get_cookie_manager(storage),
                                                 file.c_str(), WEBKIT_COOKIE_PERSISTENT_STORAGE_SQLITE);
}

Result<std::vector<WebCookie>> read_web_cookies(WebKitWebContext* web)
{
    auto* answer = new Answer;
    auto cookies = answer->get_future();
    post_to_gtk([web, answer] {
        webkit_cookie_manager_get_all_cookies(manager_of(web), nullptr, on_cookies, answer);
    });
    return cookies.get();
}

void delete_web_cookie(WebKitWebContext* web, const WebCookie& cookie)
{
    post_to_gtk([web, cookie] {
        SoupCookie* gone = soup_cookie_new(cookie.name.c_str(), cookie.value.c_str(), cookie.domain.c_str(),
                                           cookie.path.c_str(), -1);
        soup_cookie_set_secure(gone, cookie.secure);
        soup_cookie_set_http_only(gone, cookie.http_only);
        webkit_cookie_manager_delete_cookie(manager_of(web), gone, nullptr, nullptr, nullptr);
        soup_cookie_free(gone);
    });
}
