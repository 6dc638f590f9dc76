// Each value saved by a form must stay the same in three cases: when its page shows it, after a
// restart, and when the page is submitted again unchanged.
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "test/unit/rig/web_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

const std::string odd_text = "+49 a&b=\"c\" 'd' <e> %41%2B+;/\\ Müller 李雷 😀 z";
const std::string odd_name = "+a&b \"c\" 'd' <e> %41 ü李😀"; // fits into every name field
// Conferences store numbers in another format, so this number must be a plain one.
const std::string number = "+4930123";

struct stored_value {
    const char* form; // '$' stands for the value
    // Where the page shows the value: "element/element@attribute", below the object.
    const char* place;
    std::string value;
};

const stored_value stored_values[] = {
    {"submit-object /dn $", "@dn", odd_text},
    {"submit-object /text $", "@text", odd_text},
    {"submit-object /obj-url $", "@url", odd_text},
    {"submit-object /h323 $", "@h323", odd_name},
    {"submit-object /hw-id $", "device@hw", odd_name},
    {"submit-object /e164 $", "@e164", number},
    {"submit-object /fake $", "@fake", number},
    {"submit-object /email $", "@email", ".;o'neil+a&b@example.com;ü@example.com"},
    {"submit-object /gi $", "@gi", odd_text},
    {"submit-object /filter $", "@filter", odd_text},
    {"submit-object /cd-filter $", "@cd-filter", odd_text},
    {"submit-object /voicemail-name $", "@voicemail-name", odd_text},
    {"submit-object /voicemail-num $", "@voicemail-num", number},
    {"submit-object /uc $", "@uc", odd_text},
    {"submit-object /config $", "@config", odd_text},
    {"submit-object /gw.name $ /gw.end", "gw@name", odd_text},
    {"submit-object /gw.name g /gw.dsp $ /gw.ac 1 /gw.end", "gw@dsp", odd_text},
    {"submit-object /dev1.hw $", "device@hw", odd_name},
    {"submit-object /dev1.hw h /dev1.text $", "device@text", odd_text},
    {"submit-object /dev1.hw h /dev1.reg on /dev1.reg-gk-id $", "device/reg@gk-id", odd_text},

    {"submit-groups /grp-name $ /grp", "grp@name", odd_text},
    {"submit-cfs /type cfu /e164 $ /cd-src /cd-end", "cd/ep@e164", number},
    {"submit-cfs /type cfu /h323 $ /cd-src /cd-end", "cd/ep@h323", odd_name},
    {"submit-cfs /type cfu /e164 1 /bool $ /cd-src /cd-end", "cd@bool", odd_text},
    {"submit-cfs /type cfu /e164 1 /cd-src /src-type do /src-e164 $ /src /cd-end", "cd/src/ep@e164",
     number},
    {"submit-forks /e164 $ /fork", "fork@e164", number},
    {"submit-forks /h323 $ /fork", "fork@h323", odd_name},
    {"submit-forks /e164 1 /hw $ /fork", "fork@hw", odd_text},
    {"submit-forks /e164 1 /mobility $ /fork", "fork@mobility", odd_text},
    {"submit-profiles /name $ /profile", "profile@name", odd_text},
    {"submit-profiles /contact.num $ /contact /name a /profile", "profile/c@num", number},
    {"submit-profiles /contact.name $ /contact /name a /profile", "profile/c@name", odd_text},
    {"submit-profiles /contact.num 1 /contact.dsp $ /contact /name a /profile", "profile/c@dsp",
     odd_text},
    {"submit-allows /allow.name $ /allow", "allow@name", odd_text},
    {"submit-presence /contact $ /note x /presence", "presence@c", odd_text},
    {"submit-presence /contact a /note $ /presence", "presence@n", odd_text},
    {"submit-wakeup /h 7 /num $ /wakeup", "wakeup@num", number},
    {"submit-wakeup /h 7 /name $ /wakeup", "wakeup@name", odd_text},

    {"submit-object /pseudo trunk /loopback.e164 $", "pseudo/loopback@e164", number},
    {"submit-object /pseudo trunk /loopback.h323 $", "pseudo/loopback@h323", odd_name},
    {"submit-object /pseudo trunk /incomplete.e164 $", "pseudo/incomplete@e164", number},
    {"submit-object /pseudo trunk /invalid.e164 $", "pseudo/invalid@e164", number},
    {"submit-object /pseudo trunk /busy.e164 $", "pseudo/busy@e164", number},
    {"submit-object /pseudo trunk /rej.e164 $", "pseudo/rej@e164", number},
    {"submit-object /pseudo trunk /no-resp.e164 $", "pseudo/no-resp@e164", number},
    {"submit-object /pseudo trunk /no-resp-time $", "pseudo@no-resp-time", odd_text},
    {"submit-object /pseudo trunk /out-cgpn $", "pseudo@out-cgpn", number},
    {"submit-object /pseudo trunk /num-name $", "pseudo@num-name", odd_text},
    {"submit-object /pseudo trunk /num-prefix $", "pseudo@num-prefix", "*9#"},

    {"submit-object /pseudo bool /true-time $", "pseudo@true-time", odd_text},
    {"submit-object /pseudo bool /false-man $", "pseudo@false-man", odd_text},
    {"submit-object /pseudo bool /ext-no $", "pseudo/ext-announce@e164", number},
    {"submit-object /pseudo bool /ext-name $", "pseudo/ext-announce@h323", odd_name},
    {"submit-object /pseudo bool /mon /start-h 8 /start-m $ /end-h 24 /time-map",
     "pseudo/time-map@start-m", "30"},

    {"submit-object /pseudo conference /announcement-url $", "pseudo@announcement-url", odd_text},
    {"submit-object /pseudo conference /pin $", "pseudo@pin", "0042"},
    {"submit-object /pseudo conference /ext-announce.e164 $", "pseudo/ext-announce@e164", number},
    {"submit-object /pseudo conference /ext-announce.h323 $", "pseudo/ext-announce@h323", odd_name},
    {"submit-object /pseudo conference /operator.number $", "pseudo/operator@number", "I4930123"},
    {"submit-object /pseudo conference /mcu-device.hw $ /mcu-device.end", "pseudo/mcu-device@hw",
     odd_text},
    {"submit-object /pseudo conference /mcu-device.hw h /mcu-device.numbers $ /mcu-device.end",
     "pseudo/mcu-device@numbers", "12,I4930"},

    {"submit-object /pseudo mobility /tone $", "pseudo/mobility@tone", odd_text},
    {"submit-object /pseudo mobility /r-key $", "pseudo/mobility@r-key", "#*"},

    {"submit-object /h323 n /e164 5 /pseudo loc /incomplete.e164 $", "pseudo/incomplete@e164",
     number},
    {"submit-object /h323 n /e164 5 /pseudo loc /no-resp.h323 $", "pseudo/no-resp@h323", odd_name},
    {"submit-object /h323 n /e164 5 /pseudo loc /prefix-intl $", "pseudo@prefix-intl", odd_text},
};

std::string with_value(std::string form, std::string_view value) {
    return form.replace(form.find('$'), 1, str::url_encode(value));
}

std::string value_at(const std::string& page, std::string_view place) {
    const xml_body_reader document(page);
    xml_body_element at = document.root("show").child("user");
    std::string_view path = str::take_until(place, "@");
    while (!path.empty())
        at = at.child(str::take_until(path, "/"));
    return at.text_attribute(std::string(place).c_str());
}

} // namespace

TEST(stored_values, stay_the_same_in_a_form_and_after_a_restart) {
    web_admin_rig rig;
    web_admin_client pages(rig);
    for (const auto& [form, place, value] : stored_values) {
        SCOPED_TRACE(form);
        rig.put_entry("it", {{"pbx", "<user/>"}});
        const std::string id = hex_of_bytes(rig.user("it").record().guid);
        const auto shown = [&] { return value_at(pages.command("show /user-guid " + id), place); };
        const auto save = [&](std::string_view given) {
            pages.command(with_value(form, given) + " /guid " + id);
        };
        save(value);
        EXPECT_EQ(shown(), value);
        rig.restart();
        EXPECT_EQ(shown(), value);
        const user_record before = rig.user("it").record();
        save(shown());
        EXPECT_TRUE(rig.user("it").record() == before);
        rig.delete_entry("it");
    }
}

} // namespace tarv_os
