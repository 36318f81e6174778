#include "engine/net/http.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <cstdlib>

#include "engine/base/files/files.h"
#include "engine/base/system/trace.h"
#include "native/net.h"
#include "native/pipes.h"
#include "tests/support/scripted_model.h"
#include "tests/support/tls.h"

// Takes the place of the system's look-up: knows no name, and does not answer for this one.
extern "C" int getaddrinfo(const char* host, const char* port, const addrinfo* wanted, addrinfo** found) {
  static const auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (std::string_view(host) == "slow.invalid") std::this_thread::sleep_for(std::chrono::seconds(3));
  if (std::isdigit(*host)) return real(host, port, wanted, found);
  return EAI_NONAME;
}

namespace tarv::net {
namespace {

using namespace std::chrono_literals;
using test::Connection;
using test::LoopbackServer;
using test::ScriptedModel;
using Clock = std::chrono::steady_clock;

constexpr std::string_view emptyAnswer = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

Request get(std::string url) {
  Request request;
  request.url = std::move(url);
  return request;
}

// A server that reads one request and sends this.
LoopbackServer::Handler answer(std::string text) {
  return [text](Connection& connection) {
    if (!connection.readUntil("\r\n\r\n").empty()) connection.send(text);
  };
}

Result<> run(Exchange& exchange, const Request& request) {
  TRY(exchange.send(request));
  TRY(exchange.readAll(1000));
  return {};
}

const test::TlsAuthority& knownAuthority() {
  static const test::TlsAuthority authority("Known");
  return authority;
}

// What the client reads from the environment once in a process: a proxy that answers with what it was asked,
// and a trusted authority.
class HttpEnvironment : public testing::Environment {
 public:
  void SetUp() override {
    proxy_ = std::make_unique<LoopbackServer>([](Connection& connection) {
      const std::string head = connection.readUntil("\r\n\r\n");
      const int status = head.starts_with("CONNECT login") ? 407 : head.starts_with("CONNECT") ? 502 : 200;
      connection.send("HTTP/1.1 " + std::to_string(status) +
                      " Proxy\r\nContent-Length: " + std::to_string(head.size()) + "\r\n\r\n" + head);
    });
    const std::string url = "http://me:a%40b@127.0.0.1:" + std::to_string(proxy_->port());
    setenv("http_proxy", url.c_str(), 1);
    setenv("https_proxy", url.c_str(), 1);
    setenv("no_proxy", "name.invalid,slow.invalid", 1);

    const std::string path = testing::TempDir() + "tarv-http-test-roots.pem";
    ASSERT_TRUE(fs::writeFile(fs::here, path, test::TlsAuthority("Known").pem() + knownAuthority().pem()));
    setenv("SSL_CERT_FILE", path.c_str(), 1);
  }
  void TearDown() override { proxy_.reset(); }

 private:
  std::unique_ptr<LoopbackServer> proxy_;
};
const auto* const httpEnvironment = testing::AddGlobalTestEnvironment(new HttpEnvironment);

TEST(HttpTest, GoesThroughTheProxy) {
  const auto response = requestCancellable(get("http://far.invalid/x?y"), 1000);
  ASSERT_TRUE(response);
  EXPECT_TRUE(response->body.starts_with("GET http://far.invalid/x?y HTTP/1.1\r\n")) << response->body;
  EXPECT_NE(response->body.find("Proxy-Authorization: Basic bWU6YUBi\r\n"), std::string::npos)
      << response->body;
  EXPECT_EQ(requestCancellable(get("https://far.invalid/"), 10).error(), Error::ProxyConnectFailed);
  EXPECT_EQ(requestCancellable(get("https://login.invalid/"), 10).error(),
            Error::ProxyAuthenticationRequired);
}

TEST(HttpTest, SendsWhatItIsGivenAndKeepsTheConnection) {
  ScriptedModel model({test::say("one"), test::failure(429, "later").header("Retry-After", " 30 ")});
  Request request = get(model.url() + "//v1/../responses?x=%20");
  request.method = "POST";
  request.body = R"({"model":"m"})";
  request.headers = {
      {"Authorization", bearer(SecretString("key"))}, {"accept", "text/event-stream"}, {"X-Empty", ""}};
  Exchange exchange;
  ASSERT_TRUE(exchange.send(request));
  EXPECT_EQ(exchange.head().status, 200);
  EXPECT_EQ(*exchange.head().find("content-TYPE"), "text/event-stream");
  EXPECT_FALSE(exchange.connectionReused());
  EXPECT_NE(exchange.readAll(100000)->find("\"one\""), std::string::npos);

  const auto asked = model.request(0);
  EXPECT_EQ(asked.path, "//v1/../responses?x=%20");
  EXPECT_EQ(asked.body, request.body);
  std::string headers;
  for (const auto& [name, value] : asked.headers) headers += name + "=" + value + "\n";
  EXPECT_EQ(headers,
            "Host=127.0.0.1:" + std::to_string(model.port()) +
                "\nUser-Agent=tarv/0.0.20\nAuthorization=Bearer key\naccept=text/event-stream\nX-Empty=\n"
                "Content-Length=13\n");

  ASSERT_TRUE(exchange.send(request));
  EXPECT_TRUE(exchange.connectionReused());
  EXPECT_EQ(model.connectionCount(), 1);
  EXPECT_EQ(exchange.head().status, 429);
  EXPECT_EQ(exchange.head().retryAfter(), 30);
  EXPECT_EQ(exchange.readAll(4).error(), Error::StreamTooLong);
}

TEST(HttpTest, ReadsACompressedBodyThatNobodyAskedFor) {
  constexpr std::string_view hello(
      "\037\213\010\000\000\000\000\000\002\003\313\110\315\311\311\007\000\206\246\020\066\005\000\000\000",
      25);
  LoopbackServer server(
      answer("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 25\r\n\r\n" + std::string(hello)));
  Exchange exchange;
  ASSERT_TRUE(exchange.send(get(server.url())));
  EXPECT_EQ(exchange.readAll(100), "hello");
}

TEST(HttpTest, HandsOutABodyOfAnUnknownEncodingIfAskedTo) {
  LoopbackServer server(
      answer("HTTP/1.1 200 OK\r\nContent-Encoding: utf-8\r\nContent-Length: 5\r\n\r\nhello"));
  Request request = get(server.url());
  EXPECT_EQ(requestCancellable(request, 100).error(), Error::HttpContentEncodingUnsupported);
  request.keepEncoded = true;
  EXPECT_EQ(requestCancellable(request, 100)->body, "hello");
}

TEST(HttpTest, ACompressedBodyDoesNotFillTheMemory) {
  // 128 KiB of it stand for 128 MiB.
  constexpr std::string_view begin(
      "\037\213\010\000\000\000\000\000\002\003\354\301\001\001\000\000\000\200\220\376\257\356\010\012", 24);
  LoopbackServer server(answer("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n\r\n" + std::string(begin) +
                               std::string(128 << 10, '\0')));
  Exchange exchange;
  auto piece = exchange.send(get(server.url())) ? exchange.read() : Result<std::string_view>("");
  for (; piece && !piece->empty(); piece = exchange.read()) EXPECT_LE(piece->size(), 32u << 20);
}

TEST(HttpTest, KeepsTheConnectionOfAStreamThatWasNotReadToItsEnd) {
  ScriptedModel model({test::say("one"), test::say("two"), test::say("three")});
  for (int i = 0; i < 3; ++i) {
    Request request = get(model.url() + "/responses");
    request.method = "POST";
    Exchange exchange;
    ASSERT_TRUE(exchange.send(request));
    EXPECT_EQ(exchange.connectionReused(), i > 0);
    ASSERT_TRUE(exchange.read());
    exchange.drain();
  }
}

TEST(HttpTest, NamesWhatWentWrong) {
  native::ignoreBrokenPipes();
  const std::string head = "HTTP/1.1 200 OK\r\n";
  const struct {
    std::string sent;
    Error error;
  } answers[] = {
      {"", Error::HttpConnectionClosing},
      {"SSH-2.0-OpenSSH\r\n", Error::HttpHeadersInvalid},
      {head + "Content-Length: 9\r\n\r\nhalf", Error::HttpBodyCutOff},
      {head + "Transfer-Encoding: chunked\r\n\r\n9\r\nhalf", Error::HttpBodyCutOff},
      {head + "X: " + std::string(70000, 'x') + "\r\n\r\n", Error::HttpHeadersOversize},
      {head + "X: " + std::string(200000, 'x') + "\r\n\r\n", Error::HttpHeadersOversize},
  };
  for (const auto& [sent, error] : answers) {
    LoopbackServer server(answer(sent));
    const auto response = requestCancellable(get(server.url()), 1000);
    ASSERT_FALSE(response) << sent.substr(0, 80);
    EXPECT_EQ(errorName(response.error()), errorName(error)) << sent.substr(0, 80);
  }

  std::string unused;
  {
    LoopbackServer server(answer(""));
    unused = server.url();
  }
  const std::pair<std::string, Error> urls[] = {
      {unused, Error::ConnectionRefused},
      {"http://name.invalid/", Error::UnknownHostName},
      {"ftp://x/", Error::UnsupportedUriScheme},
      {"http://x y/", Error::InvalidUrl},
      {"", Error::InvalidUrl},
  };
  for (const auto& [url, error] : urls) EXPECT_EQ(requestCancellable(get(url), 10).error(), error) << url;

  Request smuggled = get(unused);
  smuggled.headers = {{"X-Key", "a\r\nX-Other: b"}};
  EXPECT_EQ(requestCancellable(smuggled, 10).error(), Error::HttpHeadersInvalid);
}

// The places where a server can keep us waiting, each with the stage that its time-out shows.
struct Wait {
  const char* name;
  Stage stage;
  std::string url;
};

class HttpWaitTest : public testing::Test {
 protected:
  HttpWaitTest() {
    // One waits in line, so the next finds no place and its connection is never confirmed.
    first_ = std::jthread([this] {
      Request request = get(urlOf(full_));
      request.cancel = firstCancel_.token();
      (void)requestCancellable(request, 10);
    });
    std::this_thread::sleep_for(50ms);
  }
  ~HttpWaitTest() override { firstCancel_.cancel(); }

  static std::string urlOf(const native::Handle& listener) {
    return "http://127.0.0.1:" + std::to_string(*native::localPort(listener));
  }
  std::vector<Wait> waits() const {
    return {{"name look-up", Stage::connecting, "http://slow.invalid/"},
            {"connect", Stage::connecting, urlOf(full_)},
            {"TLS", Stage::connecting, "https" + silent_.url().substr(4)},
            {"first byte", Stage::waiting, silent_.url()},
            {"stream", Stage::streaming, stalled_.url()}};
  }

  native::Handle full_ = std::move(*native::listenOnLoopback(0, 0));
  LoopbackServer silent_{[](Connection& connection) { connection.waitUntilClosed(); }};
  LoopbackServer stalled_{[](Connection& connection) {
    connection.readUntil("\r\n\r\n");
    connection.send("HTTP/1.1 200 OK\r\n\r\n: still here\n");
    connection.waitUntilClosed();
  }};
  CancelSource firstCancel_;
  std::jthread first_;
};

TEST_F(HttpWaitTest, CancelEndsACallWhereverItIs) {
  for (const auto& wait : waits()) {
    auto best = 1000ms;  // of three, since other programs may keep this one waiting
    for (int i = 0; i < 3 && best > 50ms; ++i) {
      CancelSource cancel;
      Clock::time_point cancelled;
      const std::jthread canceller([&] {
        std::this_thread::sleep_for(100ms);
        cancelled = Clock::now();
        cancel.cancel();
      });
      Request request = get(wait.url);
      request.cancel = cancel.token();
      Exchange exchange;
      const Result<> result = run(exchange, request);
      EXPECT_EQ(result.error(), Error::Cancelled) << wait.name;
      EXPECT_EQ(exchange.stage(), wait.stage) << wait.name;
      best = std::min(best, std::chrono::ceil<Milliseconds>(Clock::now() - cancelled));
    }
    EXPECT_LE(best, 50ms) << wait.name;
  }
}

TEST_F(HttpWaitTest, EachStageHasItsLimit) {
  for (const auto& wait : waits()) {
    Request request = get(wait.url);
    auto& limit =
        wait.stage == Stage::connecting ? request.connectLimit : request.firstResponseLimit.emplace(60s);
    if (wait.stage == Stage::streaming) {
      request.stallLimit = 60ms;
    } else {
      limit = 60ms;
    }
    const auto start = Clock::now();
    Exchange exchange;
    const Result<> result = run(exchange, request);
    constexpr Error errors[] = {Error::ConnectionSetupTimedOut, Error::Timeout, Error::StreamStalled};
    EXPECT_EQ(result.error(), errors[static_cast<int>(wait.stage)]) << wait.name;
    EXPECT_EQ(exchange.stage(), wait.stage) << wait.name;
    EXPECT_GE(Clock::now() - start, 60ms) << wait.name;

    request = get(wait.url);
    request.deadline = Clock::now() + 60ms;
    EXPECT_EQ(requestCancellable(request, 1000).error(), Error::Timeout) << wait.name;
  }
}

TEST(HttpTest, NothingIsSentAfterACancelOrADeadline) {
  LoopbackServer server(answer(std::string(emptyAnswer)));
  CancelSource cancel;
  cancel.cancel();
  Request request = get(server.url());
  request.deadline = Clock::now();
  EXPECT_EQ(requestCancellable(request, 10).error(), Error::Timeout);
  request.cancel = cancel.token();
  EXPECT_EQ(requestCancellable(request, 10).error(), Error::Cancelled);
  EXPECT_EQ(server.connectionCount(), 0);
}

TEST(HttpTest, TrustsServersWithACertificateOfAKnownAuthority) {
  const test::TlsAuthority foreign("Foreign");
  const std::pair<test::TlsIdentity, Error> servers[] = {
      {knownAuthority().issue("127.0.0.1"), Error::None},
      {knownAuthority().issue("127.0.0.2"), Error::TlsCertificateNotVerified},
      {foreign.issue("127.0.0.1"), Error::TlsCertificateNotVerified},
  };
  for (const auto& [identity, error] : servers) {
    LoopbackServer server([&](Connection& connection) {
      test::TlsConnection tls(connection, identity);
      while (tls.ok() && !tls.readUntil("\r\n\r\n").empty()) tls.send(emptyAnswer);
    });
    for (int i = 0; i < 2; ++i) {
      const auto response = requestCancellable(get("https" + server.url().substr(4)), 10);
      EXPECT_EQ(errorName(response ? Error::None : response.error()), errorName(error));
    }
    EXPECT_EQ(server.connectionCount(), error == Error::None ? 1 : 2);
  }
}

TEST(HttpTest, FollowsRedirectsWithoutTakingSecretsElsewhere) {
  ScriptedModel other({});
  other.serve("/end", "there");
  LoopbackServer server([&](Connection& connection) {
    for (std::string head; !(head = connection.readUntil("\r\n\r\n")).empty();) {
      const std::string to = head.starts_with("GET /away") ? other.url() + "/end" : "/again";
      connection.send("HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: " + to + "\r\n\r\n");
    }
  });
  Request request = get(server.url() + "/away");
  request.headers = {{"Accept", "text/plain"}, {"X-Api-Key", "secret"}};
  EXPECT_EQ(requestCancellable(request, 10)->head.status, 302);
  request.followRedirects = true;
  EXPECT_EQ(requestCancellable(request, 10)->body, "there");
  EXPECT_EQ(other.otherRequests().at(0).header("accept"), "text/plain");
  EXPECT_EQ(other.otherRequests().at(0).header("x-api-key"), "");
  request.url = server.url() + "/loop";
  EXPECT_EQ(requestCancellable(request, 10).error(), Error::TooManyHttpRedirects);
}

TEST(HttpTest, TracesNoSecret) {
  const std::string path = testing::TempDir() + "tarv-http-test-trace.log";
  (void)fs::deleteFile(fs::here, path);
  log::configure(path, std::nullopt, false);
  LoopbackServer server(answer(""));
  Request request = get("http://user:secret1@" + server.url().substr(7) + "/secret2?key=secret3");
  request.headers = {{"Authorization", "secret4"}};
  EXPECT_FALSE(requestCancellable(request, 10));
  log::reset();
  const auto trace = fs::readFile(fs::here, path);
  ASSERT_TRUE(trace);
  EXPECT_NE(trace->find("HttpConnectionClosing"), std::string::npos) << *trace;
  EXPECT_EQ(trace->find("secret"), std::string::npos) << *trace;
}

}  // namespace
}  // namespace tarv::net
