/*
 * Loads libcurl at run time and pools lanes, pairs of curl handles marked with the origin they
 * last served. A caller takes a lane out, has it to itself and hands it back, so the mutex guards
 * only the pool. get() must have returned a library before a lane is made, because lanes call
 * through its table without a check.
 */
#include "engine/net/curl_library.h"

#include <openssl/crypto.h>

#include "engine/base/system/trace.h"
#include "native/library.h"

namespace tarv::net {
namespace {

std::unique_ptr<CurlLibrary> load() {
  auto library = std::make_unique<CurlLibrary>();
  library->handle = native::loadLibrary("libcurl.so.4");
  if (!library->handle) {
    log::trace("net", "libcurl.so.4 is not installed");
    return nullptr;
  }
  // Casts the symbol to the slot's own type. The chain below stops at the first failure, so the
  // trace names only the first missing function.
  const auto find = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
        native::findSymbol(library->handle, name));
    if (!function) log::trace("net", "libcurl.so.4 is too old: it lacks {}", name);
    return function != nullptr;
  };
  const bool whole =
      find(library->globalInit, "curl_global_init") && find(library->easyInit, "curl_easy_init") &&
      find(library->easyReset, "curl_easy_reset") && find(library->easyCleanup, "curl_easy_cleanup") &&
      find(library->setOption, "curl_easy_setopt") && find(library->getInfo, "curl_easy_getinfo") &&
      find(library->multiInit, "curl_multi_init") && find(library->multiCleanup, "curl_multi_cleanup") &&
      find(library->multiAdd, "curl_multi_add_handle") &&
      find(library->multiRemove, "curl_multi_remove_handle") &&
      find(library->multiPerform, "curl_multi_perform") && find(library->multiPoll, "curl_multi_poll") &&
      find(library->multiMessage, "curl_multi_info_read") && find(library->listAppend, "curl_slist_append") &&
      find(library->listFree, "curl_slist_free_all") && find(library->urlNew, "curl_url") &&
      find(library->urlFree, "curl_url_cleanup") && find(library->urlSet, "curl_url_set") &&
      find(library->urlGet, "curl_url_get") && find(library->free, "curl_free");
  if (!whole) return nullptr;
  // Its TLS library shall not tidy up at the program's end, when other threads may still be using it.
  decltype(&::OPENSSL_init_crypto) initTls = nullptr;
  // Has to come before globalInit, since OpenSSL decides about its exit handler when it is first
  // initialised. A libcurl without this symbol is still used.
  if (find(initTls, "OPENSSL_init_crypto")) initTls(OPENSSL_INIT_NO_ATEXIT, nullptr);
  if (library->globalInit(CURL_GLOBAL_ALL) != CURLE_OK) return nullptr;
  return library;
}

struct Lanes {
  std::mutex mutex;
  std::vector<std::unique_ptr<Lane>> idle;  // the last used at the end
};

// Never destroyed: closing connections one by one would only delay the end of the program.
Lanes& lanes() {
  static Lanes& all = *new Lanes;
  return all;
}

}  // namespace

const CurlLibrary* CurlLibrary::get() {
  // The static runs load() once even when threads race for it. A null result is kept as well, so a
  // failed load is not tried again.
  static const CurlLibrary* library = load().release();
  return library;
}

Lane::Lane() : multi(CurlLibrary::get()->multiInit()), easy(CurlLibrary::get()->easyInit()) {
  if (!multi || !easy) throw std::bad_alloc();
}

Lane::~Lane() {
  CurlLibrary::get()->easyCleanup(easy);
  CurlLibrary::get()->multiCleanup(multi);
}

std::unique_ptr<Lane> takeLane(const std::string& origin) {
  auto& [mutex, idle] = lanes();
  std::lock_guard lock(mutex);
  // Searches from the back, so among several lanes of one origin the last returned wins.
  const auto known =
      std::find_if(idle.rbegin(), idle.rend(), [&](const auto& lane) { return lane->origin == origin; });
  if (known == idle.rend()) {
    auto lane = std::make_unique<Lane>();
    lane->origin = origin;
    return lane;
  }
  auto lane = std::move(*known);
  // The base of a reverse iterator lies one past its element: for index 2 it is 3, and stepping on
  // once gives 2.
  idle.erase(std::next(known).base());
  return lane;
}

void returnLane(std::unique_ptr<Lane> lane) {
  constexpr std::size_t limit = 16;
  auto& [mutex, idle] = lanes();
  // Declared before the guard because locals are destroyed in reverse order.
  std::unique_ptr<Lane> oldest;  // closed outside the lock
  std::lock_guard lock(mutex);
  idle.push_back(std::move(lane));
  if (idle.size() <= limit) return;
  // A seventeenth lane pushes out the one that has been idle longest.
  oldest = std::move(idle.front());
  idle.erase(idle.begin());
}

}  // namespace tarv::net
