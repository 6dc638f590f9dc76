// Two DECT systems on one campus. The test plays the mobility master, which knows the system that
// each handset belongs to.
#include "test/unit/dect/dect_office.h"

namespace tarv_os {

namespace {

constexpr char evas_handset[] = "000050000001";

struct dect_campus : dect_office {
    dect_campus()
        : dect_office("/mm-name campus /mm-ip 192.0.2.50"),
          east_(start_module<modular>("dectusers", "EAST", "0 LDAPDIR0 PBX0 LOG0 1 /name EAST")) {
        put_entry("EAST", {{"pbx", "<dect/>"}});
        modman::cmd_cmdline(
            lib_string("EAST dectmaster MASTER EAST_H323 1 TEST EAST_H323_TCP - - - %s",
                       master_options)
                .c_str());
        put_entry("eva",
                  {{"h323", "eva"},
                   {"e164", "50"},
                   {"pbx", "<user/>"},
                   {"pbx", lib_string("<gw name='EAST' ipei='%s' subs='0102'/>", evas_handset)}});
        mobility_master.password = mobility_box.provider().protect_password("secret");
        command("form /mm-pwd secret");
        run_for(10 * ticks_per_second);
    }
    ~dect_campus() {
        east_.reset();
        serial_queue_run();
    }
    std::string east(const std::string& words) {
        client_.send(*east_, module_event_cmd{.data = packet("MASTER " + words)});
        serial_queue_run();
        return std::exchange(client_.answer, {});
    }

    static size_t masters_of_radios() { return mem_init("dectradio_reg", 0).live(); }

    h323_device mobility_box{net, "CAMPUS", ip_addr::v4(192, 0, 2, 50)};
    h323_registrar& mobility_master = mobility_box.add_gatekeeper("campus");

private:
    h323_device east_box_{net, "EAST_H323", ip_addr::v4(192, 0, 2, 3)};
    std::unique_ptr<modular> east_;
    std::vector<std::string> stored_;
    module_command_client client_{stored_};
};

} // namespace

TEST(dect_roaming, serves_a_handset_of_another_system) {
    dect_campus rig;
    app_line& to_master = *rig.mobility_master.line;
    to_master.forget();
    rig.kitchen.send_from_air(sig_event_dect_req{.ipei = evas_handset});
    const auto& asked = to_master.last<ras_event_tarvelonics_data>();
    EXPECT_EQ(asked.data.str(), "<master cmd=\"request\"><ep ipei=\"000050000001\" "
                                "ref=\"P-SHORT-00-00-01\"/></master>");
    to_master.send(ras_event_tarvelonics_data{
        .reference = asked.reference,
        .data = packet(lib_string(
            "<mobmaster cmd=\"response\"><ep ref=\"P-SHORT-00-00-01\" ipei=\"%s\" name=\"EAST\" "
            "key=\"%H\" ip=\"192.0.2.3\"/></mobmaster>",
            evas_handset,
            byte_view(rig.mobility_box.provider().protect_password(dect_system::password))))});
    run_for(5 * ticks_per_second);
    rig.kitchen.locate(evas_handset);
    run_for(ticks_per_second);
    EXPECT_EQ(rig.masters_of_radios(), 2u);

    agreeing_party& phone = rig.dial(rig.bob, "50");
    fake_call_ptr eva = rig.kitchen.ringing(evas_handset);
    ASSERT_TRUE(eva);
    eva->alert();
    eva->answer();
    rig.wait(50);
    EXPECT_TRUE(rig.talk(*eva, phone));
    eva->hang_up();
    rig.is_over(phone);

    eva = rig.kitchen.dial(evas_handset, "10");
    const fake_call_ptr anna = rig.kitchen.ringing(dect_office::annas_handset);
    ASSERT_TRUE(anna);
    anna->alert();
    anna->answer();
    rig.wait(50);
    EXPECT_EQ(rig.voice_of(*eva).to.port, rig.voice_of(*anna).from.port);
    anna->hang_up();
    rig.wait(1000);
    EXPECT_TRUE(eva->is_over());

    rig.kitchen.send_from_air(sig_event_dect_location_cancel{rig.kitchen.reference(evas_handset)});
    run_for(ticks_per_second);
    EXPECT_EQ(rig.masters_of_radios(), 1u);
    EXPECT_EQ(rig.east("endpoints"),
              "<endpoints>\r\n<ep ipei=\"000050000001\" num=\"50\"/>\r\n</endpoints>");
}

} // namespace tarv_os
