/*
 * Checks a file against a minisign signature and returns the comment signed along with it.
 * verify_minisign decodes the key and two signatures by their line numbers, compares the key ids,
 * then has is_signed check one signature over the file's hash and the other over the first
 * signature plus the comment. A failure at one step ends the check with an error.
 */
#include "updates/minisign.h"

#include <memory>
#include <vector>

#include <openssl/evp.h>

#include "base/encoding.h"
#include "base/text.h"

namespace {

// In bytes: a decoded key has 2 + 8 + 32 = 42, a file signature 2 + 8 + 64 = 74.
constexpr std::size_t ALGORITHM = 2, KEY_ID = 8, PUBLIC_KEY = 32, SIGNATURE = 64;

// The files hold comments and Base64 lines in a fixed order.
Result<std::string> decode_line(const std::vector<std::string_view>& lines, std::size_t index,
                                std::size_t size, const char* what)
{
    // A missing line is treated like bad Base64. The exact size is what lets the caller cut the
    // parts out by fixed offsets.
    auto bytes = index < lines.size() ? base64_decode(trim(lines[index])) : std::nullopt;
    if (!bytes || bytes->size() != size)
        return failure("This is no {} of minisign", what);
    return *std::move(bytes);
}

const unsigned char* raw(std::string_view bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

bool is_signed(std::string_view message, std::string_view signature, std::string_view key)
{
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> public_key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(key), key.size()), EVP_PKEY_free);
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // No digest is named, because Ed25519 does its own hashing. OpenSSL may also return negative
    // values for errors, hence the comparison with 1.
    return public_key &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, public_key.get()) == 1 &&
           EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(message), message.size()) ==
               1;
}

}

Result<std::string> verify_minisign(const std::filesystem::path& file, std::string_view signature,
                                    std::string_view public_key)
{
    constexpr std::string_view COMMENT = "trusted comment: ";
    const auto key_lines = split_lines(public_key);
    const std::string key = TRY(decode_line(key_lines, 1, ALGORITHM + KEY_ID + PUBLIC_KEY, "public key"));
    const auto lines = split_lines(signature);
    const std::string own = TRY(decode_line(lines, 1, ALGORITHM + KEY_ID + SIGNATURE, "signature"));
    const std::string overall = TRY(decode_line(lines, 3, SIGNATURE, "signature"));
    if (!own.starts_with("ED"))
        return failure("The signature is of an old kind; sign with minisign 0.10 or later");
    if (own.substr(ALGORITHM, KEY_ID) != key.substr(ALGORITHM, KEY_ID))
        return failure("The signature was made with another key");

    const std::string_view verifier = std::string_view(key).substr(ALGORITHM + KEY_ID);
    const std::string_view of_file = std::string_view(own).substr(ALGORITHM + KEY_ID);
    std::string_view comment = lines[2];
    const bool has_comment = comment.starts_with(COMMENT);
    comment.remove_prefix(has_comment ? COMMENT.size() : 0);
    // The second signature covers the 64 raw bytes of the first and the comment without its
    // prefix, so a comment cannot be moved to another signature.
    if (!has_comment || !is_signed(TRY(blake2b_of_file(file)), of_file, verifier) ||
        !is_signed(fmt::format("{}{}", of_file, comment), overall, verifier))
        return failure("The signature does not fit the file");
    return std::string(comment);
}
