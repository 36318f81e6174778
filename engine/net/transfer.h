// One request to one URL and its response, as libcurl carries it out. Exchange is the interface to it.
#pragma once

#include "engine/net/curl_library.h"
#include "engine/net/http.h"

namespace tarv::net {

// A list of header lines for libcurl, cleared before it is freed.
class HeaderLines {
 public:
  HeaderLines() = default;
  ~HeaderLines();
  HeaderLines(const HeaderLines&) = delete;
  HeaderLines& operator=(const HeaderLines&) = delete;

  void add(std::string line);
  curl_slist* get() const { return lines_; }

 private:
  curl_slist* lines_ = nullptr;
};

struct FreeUrl {
  void operator()(CURLU* url) const { CurlLibrary::get()->urlFree(url); }
};

// How libcurl reads the URL of a request.
inline constexpr unsigned urlFlags = CURLU_NON_SUPPORT_SCHEME | CURLU_PATH_AS_IS;

class Transfer {
 public:
  explicit Transfer(const Request& request);
  ~Transfer();
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  // Connects, sends the request and waits for the response head.
  Result<> start(const Request& request);
  Result<std::string_view> read();

  const ResponseHead& head() const { return head_; }
  Stage stage() const { return stage_; }
  bool requestSent() const { return requestSent_; }
  bool connectionReused() const { return connectionReused_; }
  void noteProgress() { lastProgress_ = std::chrono::steady_clock::now(); }
  void setDeadline(std::optional<Instant> deadline, std::optional<Milliseconds> stallLimit);

 private:
  struct Limit {
    Instant time = Instant::max();
    Error error = Error::Timeout;
  };

  Result<> prepare(const Request& request);
  Result<> addHeaders(const Request& request);
  void chooseProxy(bool encrypted, const std::string& host, const std::string& port);
  Limit nearestLimit() const;
  Result<> work();
  void finish(CURLcode code);
  Error errorOf(CURLcode code) const;
  Result<> breakOff(Error error);
  bool addressIsGone(Instant now);
  void release();
  bool takeHeadLine(std::string_view line);

  static std::size_t onHeadLine(char* data, std::size_t, std::size_t size, void* self);
  static std::size_t onBody(char* data, std::size_t, std::size_t size, void* self);
  static int onConnected(void* self, char*, char* localAddress, int, int);
  static int onProgress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t sent);

  template <class T>
  CURLcode set(CURLoption option, T value) {
    return curl_->setOption(lane_->easy, option, value);
  }
  long info(CURLINFO which) const;

  const CurlLibrary* curl_ = CurlLibrary::get();
  std::unique_ptr<Lane> lane_;  // until libcurl is done
  HeaderLines headerLines_, addresses_;
  std::unique_ptr<CURLU, FreeUrl> url_;
  std::string name_;  // "GET https://host:443" for traces
  char errorText_[CURL_ERROR_SIZE] = "";
  bool throughProxy_ = false;

  CancelToken cancel_;
  std::optional<Instant> deadline_;
  Milliseconds connectLimit_;
  std::optional<Milliseconds> firstResponseLimit_, stallLimit_;
  Instant lastProgress_ = std::chrono::steady_clock::now();  // first the start, then the open connection

  Stage stage_ = Stage::connecting;
  std::string localAddress_;  // of the connection
  Instant addressLookedAt_;
  bool requestSent_ = false, connectionReused_ = false;
  curl_off_t sent_ = 0;  // bytes of the request's body
  ResponseHead head_;
  std::size_t headBytes_ = 0;
  std::string incoming_, outgoing_;  // body bytes: come, and handed to the caller
  bool ended_ = false;
  Error error_ = Error::None;  // told once the bytes before it are read
};

}  // namespace tarv::net
