#include "common/protocol/sip/module/sip_commands.h"

#include "common/lib/document/xml.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/module/sip_module.h"
#include "common/protocol/sip/module/sip_status.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_cause_map.h"

namespace tarv_os {

namespace {

// The names of a cause map and its rows in the configuration form.
struct cause_map_form {
    const char* element;
    const char* key;
    const char* value;
};
constexpr cause_map_form q931_map_form{"q931-cause-mappings", "q931-cause", "q931-code"};
constexpr cause_map_form code_map_form{"sip-code-mappings", "sip-code", "sip-cause"};

void show_cause_map(xml_io& xml, xml_io::index parent, const cause_map_form& form,
                    const sip_cause_map& map) {
    const xml_io::index rows = xml.add_tag(parent, form.element);
    for (const sip_cause_map::row& row : map.rows()) {
        const xml_io::index element = xml.add_tag(rows, "map");
        xml.add_attrib_unsigned(element, form.key, row.key);
        xml.add_attrib_unsigned(element, form.value, row.value);
    }
}

// Reads rows of four words: /KEY number /VALUE number.
sip_cause_map read_cause_map(arguments words, const cause_map_form& form) {
    const std::string key = lib_string("/%s", form.key), value = lib_string("/%s", form.value);
    const auto number = [](const char* word) {
        return static_cast<uint16_t>(str::to_unsigned(word));
    };
    sip_cause_map map;
    for (; words.size() >= 4; words = words.subspan(1)) {
        if (words[0] != key || words[2] != value)
            continue;
        const sip_cause_map::row row{.key = number(words[1]), .value = number(words[3])};
        if (row.key && row.value)
            map.add(row);
    }
    return map;
}

enum class call_side : uint8_t { outgoing, both };

// Calls `action` for each call. The action may end calls and endpoints, or create new ones.
template <class Action>
void for_each_call(const sip& provider, call_side side, Action action) {
    std::vector<serial_ptr<sip_call>> calls;
    for (const sip_port& port : provider.ports()) {
        for (const sip_client& client : port.endpoints.all()) {
            if (side == call_side::both)
                for (sip_call& call : client.calls.incoming())
                    calls.push_back(&call);
            for (sip_call& call : client.calls.outgoing())
                calls.push_back(&call);
        }
    }
    for (sip_call* call : calls)
        if (call && call->client())
            action(*call);
}

// Offers the media again, with a new encryption key.
void re_key(sip_call& call) {
    sip_channel* channel = call.channel();
    if (!call.app_media.ends_here() || !channel || !entry_is_srtp(channel->coders.audio()))
        return;
    call.note_function("re_key");
    channel->media.renew_key();
    call.send_to_call_user(sig_event_channels{
        .media = {.channels = call.media.app().record.encode_as(channels_type::local),
                  .command = channels_command::proposal}});
}

// Accepts settings that phones send, which have no effect, and the command "re_keying", which is
// for tests.
packet run_command_words(const sip& provider, arguments words) {
    for (const std::string_view word : words) {
        if (word == "re_keying")
            for_each_call(provider, call_side::both, re_key);
        else if (!word.starts_with("auto_answer=") && !word.starts_with("silent_mode=") &&
                 !word.starts_with("cw_disabled="))
            return packet("Syntax error!\r\n");
    }
    return packet("ok\r\n");
}

packet transaction_lists(const sip& provider) {
    packet lists = packet::empty_packet();
    for (const sip_port& port : provider.ports())
        port.dump(&lists);
    return lists;
}

} // namespace

void sip_commands::on_command(const module_event_cmd& e, serial* sender) {
    constexpr int max_line = 8191;
    constexpr size_t max_words = 1024;
    std::string line = e.data.copy_head(max_line).str();
    const command_words cut = lib_tokenize(line.data(), max_words, word_rule::quotes_and_groups);
    if (packet text = answer(cut.words, sender))
        provider_.send(serial_ref(sender), module_event_cmd_result{.data = std::move(text)});
}

packet sip_commands::answer(arguments words, serial* sender) {
    const std::string_view name = words.empty() ? "" : words[0];
    if (name == "info")
        return packet(sip_status_report(provider_));
    if (name == "xml-info")
        return xml_info(str::args_value(words, "/userlevel"));
    if (name == "form")
        return store_form(words, sender);
    if (name == "nat-type")
        return packet(
            lib_string("NAT type discovered: %s\r\n", stun_nat_type_name(provider_.nat().type())));
    if (name == "trans")
        return transaction_lists(provider_);
    if (name == "replace") {
        for_each_call(provider_, call_side::outgoing, [](sip_call& call) { call.replace(); });
        return packet("ok\r\n");
    }
    return run_command_words(provider_, words);
}

packet sip_commands::xml_info(const text& user_level) const {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    xml.add_attrib(info, "userlevel", user_level.or_null());
    for (const sip_given_option& option : provider_.start_line().given)
        xml.add_attrib(info, option.name, option.value);
    show_cause_map(xml, info, q931_map_form, sip_q931_map);
    show_cause_map(xml, info, code_map_form, sip_code_map);
    return xml.encode();
}

// Stores a new start line. The cause maps change only when the start line is activated.
packet sip_commands::store_form(arguments words, serial* sender) {
    const text user_level = str::args_value(words, "/userlevel");
    if (form_writer_.busy())
        return xml_info(user_level);

    form_user_level_ = user_level;
    form_writer_.write(provider_, sender,
                       {lib_string("rem %s /q931-maps /sip-maps", provider_.instance_name()),
                        lib_string("add %s /q931-maps %s /sip-maps %s", provider_.instance_name(),
                                   read_cause_map(words, q931_map_form).to_hex(),
                                   read_cause_map(words, code_map_form).to_hex())});
    return {};
}

void sip_commands::on_config_result() {
    if (form_writer_.count_result())
        form_writer_.answer(provider_, xml_info(form_user_level_));
}

} // namespace tarv_os
