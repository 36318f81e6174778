/*
 * Sets TARV_GATEWAY_BASE_URL and checks that an address on this machine is taken, while a private
 * network address, one with a user and password, and a public host are not.
 */
#include "engine/config/connections/gateway_endpoint.h"

#include <gtest/gtest.h>

#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

TEST(GatewayEndpoint, AVariableLeadsNowhereButToThisMachine) {
  TestHome home;
  home.set("HOME", home.path());
  home.set("TARV_GATEWAY_BASE_URL", "http://127.0.0.1:8080");
  EXPECT_EQ(connections::gatewayBaseUrl(), "http://127.0.0.1:8080");
  for (const char* elsewhere :
       {"http://10.0.0.5:8080", "http://me:pw@127.0.0.1:8080", "https://example.com"}) {
    home.set("TARV_GATEWAY_BASE_URL", elsewhere);
    // Which URL is used instead stays open here.
    EXPECT_NE(connections::gatewayBaseUrl(), elsewhere);
  }
}

}  // namespace
}  // namespace tarv
