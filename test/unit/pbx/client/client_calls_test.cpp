#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/voip/fty_event.h"
#include "test/unit/rig/client_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

class pbx_client_calls_test : public testing::Test, public client_rig {
protected:
    const pbx_phone anna = add_account("anna", "10"), bob = add_account("bob", "20"),
                    carol = add_account("carol", "30");
    pbx_client_app of_anna{*this, "anna"}, of_bob{*this, "bob"};
};

// The phone answers the PBX, which then has it place the call.
TEST_F(pbx_client_calls_test, one_client_has_a_call_placed_and_another_takes_it) {
    of_anna.updates(), of_bob.updates();
    EXPECT_EQ(of_anna.ask("call-initiate", {{"hw", "anna"}, {"number", "20"}, {"name", ""}}), "ok");
    const fake_call_ptr order = anna.call();
    ASSERT_TRUE(order);
    order->answer();
    EXPECT_EQ(order->heard(),
              "SIG_SETUP(FTY_TARVELONICS_REMOTE_CONTROL) SIG_FACILITY(FTY_CT_INITIATE)");
    EXPECT_EQ(order->last<fty_event_ct_initiate>().rerouting.digits(), "20");
    const fake_call_ptr out = anna.dial("20"), in = bob.call();
    ASSERT_TRUE(in);
    order->say_facility(fty_event_ct_initiate_result{});
    EXPECT_TRUE(order->is_over());

    in->alert();
    const std::string conference = lib_string("%.16H", *in->setup().conf_id);
    EXPECT_EQ(of_anna.updates(),
              "<add-call id='0' hw='anna' direction='outgoing' conf='" + conference +
                  "'/><update-call id='0' state='calling' number='20'/>"
                  "<update-call id='0' state='alerting' number='20' name='bob'/>");
    EXPECT_EQ(of_bob.updates(),
              "<add-call id='0' hw='bob' direction='incoming' conf='" + conference +
                  "'/><update-call id='0' state='calling' number='10' name='anna'/>"
                  "<update-call id='0' state='alerting' number='10' name='anna'/>");
    EXPECT_EQ(of_bob.ask("call-connect", {{"id", "0"}}), "ok");
    EXPECT_EQ(in->last<fty_event_tarvelonics_remote_control>().control, 0);
    in->answer();
    EXPECT_EQ(of_bob.ask("call-hold", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_bob.ask("call-retrieve", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_bob.ask("call-clear", {{"id", "0"}}), "ok");
    EXPECT_EQ(of_anna.updates(),
              "<update-call id='0' state='connected' number='20' name='bob'/>"
              "<update-call id='0' state='disconnecting' number='20' name='bob' cause='26'/>"
              "<update-call id='0' state='disconnected' number='20' name='bob' cause='26'/>"
              "<remove-call id='0'/>");
    EXPECT_EQ(of_bob.updates(),
              "<update-call id='0' state='connected' number='10' name='anna'/>"
              "<update-call id='0' state='connected' number='10' name='anna' hold='true'/>"
              "<update-call id='0' state='connected' number='10' name='anna'/>"
              "<update-call id='0' state='disconnecting' number='10' name='anna' cause='26'/>"
              "<update-call id='0' state='disconnected' number='10' name='anna' cause='26'/>"
              "<remove-call id='0'/>");
    EXPECT_EQ(pbx().legs().count(), 0u);
}

} // namespace tarv_os
