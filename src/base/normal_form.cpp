#include "base/normal_form.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

namespace {

std::string in_normal_form(std::string_view text, const icu::Normalizer2* (*form)(UErrorCode&))
{
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* normalizer = form(error);
    std::string normal;
    icu::StringByteSink<std::string> sink(&normal);
    if (U_SUCCESS(error))
        normalizer->normalizeUTF8(0, text, sink, nullptr, error);
    return U_SUCCESS(error) ? normal : std::string(text);
}

}

std::string to_nfc(std::string_view text)
{
    return in_normal_form(text, icu::Normalizer2::getNFCInstance);
}

std::string to_nfkd(std::string_view text)
{
    return in_normal_form(text, icu::Normalizer2::getNFKDInstance);
}
