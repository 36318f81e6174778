// libcurl, loaded when the first exchange needs it: linking it would cost every command 10 ms.
#pragma once

#include <curl/curl.h>

#include <memory>
#include <string>

namespace tarv::net {

struct CurlLibrary {
  decltype(&::curl_global_init) globalInit;
  decltype(&::curl_easy_init) easyInit;
  decltype(&::curl_easy_reset) easyReset;
  decltype(&::curl_easy_cleanup) easyCleanup;
  decltype(&::curl_easy_setopt) setOption;
  decltype(&::curl_easy_getinfo) getInfo;
  decltype(&::curl_multi_init) multiInit;
  decltype(&::curl_multi_cleanup) multiCleanup;
  decltype(&::curl_multi_add_handle) multiAdd;
  decltype(&::curl_multi_remove_handle) multiRemove;
  decltype(&::curl_multi_perform) multiPerform;
  decltype(&::curl_multi_poll) multiPoll;
  decltype(&::curl_multi_info_read) multiMessage;
  decltype(&::curl_slist_append) listAppend;
  decltype(&::curl_slist_free_all) listFree;
  decltype(&::curl_url) urlNew;
  decltype(&::curl_url_cleanup) urlFree;
  decltype(&::curl_url_set) urlSet;
  decltype(&::curl_url_get) urlGet;
  decltype(&::curl_free) free;
  void* handle;  // for the symbols of its TLS library

  // Null when there is none on this machine.
  static const CurlLibrary* get();
};

// What one exchange at a time works with. It keeps its open connections for the next one.
struct Lane {
  Lane();
  ~Lane();
  Lane(const Lane&) = delete;
  Lane& operator=(const Lane&) = delete;

  CURLM* multi;
  CURL* easy;
  std::string origin;  // of its last exchange
};

// An idle lane, best one that has talked to this origin, or a new one.
std::unique_ptr<Lane> takeLane(const std::string& origin);
void returnLane(std::unique_ptr<Lane> lane);

}  // namespace tarv::net
