#include "base/encoding.h"

#include <algorithm>
#include <fstream>
#include <memory>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#include "base/text.h"

namespace {

constexpr std::string_view HEX = "0123456789abcdef";

const unsigned char* data_of(std::string_view bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

int hex_digit(char digit)
{
    std::size_t value = HEX.find(digit >= 'A' && digit <= 'F' ? static_cast<char>(digit + 32) : digit);
    return value == std::string_view::npos ? -1 : static_cast<int>(value);
}

Result<std::string> digest_of_file(const std::filesystem::path& file, const EVP_MD* kind)
{
    std::ifstream source(file, std::ios::binary);
    if (!source)
        return failure("Cannot open {}", file.string());
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestInit_ex(context.get(), kind, nullptr);
    std::vector<char> piece(1 << 20);
    while (source.read(piece.data(), static_cast<std::streamsize>(piece.size())) || source.gcount() > 0)
        EVP_DigestUpdate(context.get(), piece.data(), static_cast<std::size_t>(source.gcount()));
    if (source.bad())
        return failure("Cannot read {}", file.string());
    std::string digest(EVP_MD_get_size(kind), '\0');
    EVP_DigestFinal_ex(context.get(), reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    return digest;
}

}

std::string base64_encode(std::string_view bytes)
{
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0'); // the library adds a NUL
    int length = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), data_of(bytes),
                                 static_cast<int>(bytes.size()));
    text.resize(static_cast<std::size_t>(length));
    return text;
}

std::optional<std::string> base64_decode(std::string_view text)
{
    std::string bytes(text.size() / 4 * 3, '\0');
    int length = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()), data_of(text),
                                 static_cast<int>(text.size()));
    int padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    bytes.resize(static_cast<std::size_t>(std::max(length - padding, 0)));
    // The library passes over blanks, stray padding and unused bits.
    return base64_encode(bytes) == text ? std::optional(std::move(bytes)) : std::nullopt;
}

std::optional<std::string> base64_url_decode(std::string_view text)
{
    if (text.find_first_of("+/=") != std::string_view::npos)
        return {};
    std::string standard = replace_all(replace_all(std::string(text), "-", "+"), "_", "/");
    standard.append((4 - standard.size() % 4) % 4, '=');
    return base64_decode(standard);
}

std::string hex_encode(std::string_view bytes)
{
    std::string text;
    for (unsigned char byte : bytes) {
        text.push_back(HEX[byte >> 4]);
        text.push_back(HEX[byte & 15]);
    }
    return text;
}

std::string percent_encode(std::string_view text, std::string_view also_keep)
{
    constexpr std::string_view UNRESERVED =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
    std::string encoded;
    for (char byte : text) {
        if (UNRESERVED.find(byte) != std::string_view::npos || also_keep.find(byte) != std::string_view::npos)
            encoded.push_back(byte);
        else
            encoded.append(fmt::format("%{:02X}", static_cast<unsigned char>(byte)));
    }
    return encoded;
}

std::string percent_decode(std::string_view text)
{
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); at++) {
        if (text[at] == '%' && at + 2 < text.size() && hex_digit(text[at + 1]) >= 0 &&
            hex_digit(text[at + 2]) >= 0) {
            decoded.push_back(static_cast<char>(hex_digit(text[at + 1]) * 16 + hex_digit(text[at + 2])));
            at += 2;
        } else {
            decoded.push_back(text[at]);
        }
    }
    return decoded;
}

std::string sha256(std::string_view bytes)
{
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    SHA256(data_of(bytes), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}

std::string hmac_sha256(std::string_view key, std::string_view bytes)
{
    std::string digest(SHA256_DIGEST_LENGTH, '\0');
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), data_of(bytes), bytes.size(),
         reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    return digest;
}

Result<std::string> sha256_of_file(const std::filesystem::path& file)
{
    return hex_encode(TRY(digest_of_file(file, EVP_sha256())));
}

Result<std::string> blake2b_of_file(const std::filesystem::path& file)
{
    return digest_of_file(file, EVP_blake2b512());
}

bool equal_in_constant_time(std::string_view one, std::string_view other)
{
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}
