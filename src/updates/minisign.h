// Signatures as the minisign tool writes them: Ed25519 over the BLAKE2b-512 sum of a file.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"

// Takes the texts of the .minisig and the .pub file. Gives the trusted comment, signed with the file.
Result<std::string> verify_minisign(const std::filesystem::path& file, std::string_view signature,
                                    std::string_view public_key);
