// Where sign-ins happen. A build for its users names the maker's real addresses.
#pragma once

#include <string_view>

#ifndef TARV_SIGN_IN_ADDRESS
// A build can define this macro beforehand, as a quoted string because it initializes a
// string_view. Each source file of the program must see the same value, since signIn is an inline
// variable with one definition for all of them.
#define TARV_SIGN_IN_ADDRESS "https://quorvel.example"
#endif
#ifndef TARV_ACCOUNT_API_ADDRESS
#define TARV_ACCOUNT_API_ADDRESS "https://api.quorvel.example"
#endif

namespace tarv::addresses {

inline constexpr std::string_view signIn = TARV_SIGN_IN_ADDRESS;
inline constexpr std::string_view accountApi = TARV_ACCOUNT_API_ADDRESS;

inline constexpr std::string_view openAi = "https://auth.openai.com";
inline constexpr std::string_view xAi = "https://auth.x.ai";
inline constexpr std::string_view xAiAccounts = "https://accounts.x.ai";
inline constexpr std::string_view googleAccounts = "https://accounts.google.com";
inline constexpr std::string_view googleTokens = "https://oauth2.googleapis.com";

}  // namespace tarv::addresses
