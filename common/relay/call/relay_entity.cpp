#include "common/relay/call/relay_entity.h"

#include "common/lib/enum_words.h"
#include "common/relay/call/relay_context.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/media_relay.h"
#include "common/relay/media/moh_relay.h"

namespace tarv_os {

relay_entity::relay_entity(relay_context& relay, use kind)
    : relay(relay), appl_busy(kind == use::application), ids(relay.calls.index(), *this),
      timer(relay.self, number) {}

std::unique_ptr<p_timer> relay_entity::start_deadline(uint32_t ticks) {
    return std::make_unique<p_timer>(relay.self, number, ticks, p_timer::calls::timeoutx);
}

void relay_entity::detach() {
    lifetime_.reset();
    ids.remove();
    relay.completions.remove(completion.request);
    if (relay_media_relay* forwarding = media_relay.take())
        forwarding->detach();
    if (relay_moh_relay* music = moh_relay.take())
        music->close();
    for (relay_connector* leg : {&incoming, &outgoing}) {
        if (relayfty_call* hook = leg->hook.take())
            hook->end();
        leg->release_counter();
        leg->close();
    }
}

// ---- Properties

const std::string& relay_entity::counter() const {
    return outgoing.counter().empty() ? incoming.counter() : outgoing.counter();
}

const char* relay_entity::type_name() const {
    static constexpr enum_words<relay_call_type> names{
        "RTP Media",       "Control Call",     "Presence Subscription", "Instant Messaging",
        "Call Completion", "MWI Subscription", "Dialog Subscription"};
    return names[request.type];
}

void relay_entity::unpause_both() {
    incoming.send_to_channel(channel_event_unpause{});
    outgoing.send_to_channel(channel_event_unpause{});
}

// ---- Text for memory dumps

static std::string flags_text(std::initializer_list<std::pair<bool, const char*>> flags) {
    std::string all = "flags";
    for (const auto& [set, name] : flags)
        if (set)
            all += lib_string(" | %s", name);
    return all;
}

static std::string leg_dump(const char* label, const relay_connector& leg) {
    const auto bit = leg.at.slot_bit;
    return lib_string(
        "%t%s connector: call %p | channel %p | id %I | bit %u | cei %u\r\n%t%s\r\n"
        "%tnumbers: local %n | remote %n | diverting %n\r\n%tsrc %s | dst %s | reg %s\r\n",
        21, label, static_cast<const void*>(leg.get_call()),
        static_cast<const void*>(leg.channel()), leg.at.id, static_cast<uint32_t>(bit),
        static_cast<uint32_t>(bit >> 32), 24,
        flags_text({{leg.media.moh, "moh"},
                    {leg.is_called, "outgoing"},
                    {leg.held, "held"},
                    {leg.remote_hold, "remote hold"},
                    {leg.at.scn, "scn"},
                    {leg.at.private_net, "private net"},
                    {leg.media.media_relay, "media relay"},
                    {leg.media.video_relay, "video relay"},
                    {leg.at.gk, "gk"},
                    {leg.sending_complete, "sending complete"},
                    {leg.at.early_connect, "early connect"},
                    {leg.at.generate_time, "generate time"},
                    {leg.at.setup_ack, "setup ack"},
                    {leg.disconnect_sent, "disconnect sent"},
                    {leg.paused, "paused"},
                    {leg.in_band_info, "in-band info"},
                    {leg.no_cdpn, "no cdpn"}}),
        24, leg.local, leg.remote, leg.diverting, 24, leg.src_name.utf8(), leg.dst_name.utf8(),
        leg.reg_name.utf8());
}

void relay_entity::describe(const void* entity, packet& into) {
    const relay_entity& e = *static_cast<const relay_entity*>(entity);
    const destination_search& routing = e.routing;
    const call_dates& dates = e.progress.dates();
    const sig_event_setup& setup = e.request.setup;
    const auto low = [](int64_t date) { return static_cast<uint32_t>(date); };
    const auto address = [](const relay_entity* other) { return static_cast<const void*>(other); };
    const std::string lines[] = {
        lib_string("id %2x | state %2x | call type %2x | transfer state %2x | transfer id %8x | "
                   "enum ref %i",
                   e.id, e.progress.state(), e.request.type, e.transfer.at, e.ids.transfer_id(),
                   e.attempt.lookup != 0),
        lib_string("time %8x | alert time %8x | connect time %8x | disc time %8x",
                   e.progress.begun(), low(dates.alerted), low(dates.connected),
                   low(dates.disconnected)),
        flags_text({{e.appl_busy, "appl busy"},
                    {routing.retries_stopped(), "no retry"},
                    {routing.has(map_flag::wrong_number_ends), "wrong number retry"},
                    {routing.has(map_flag::preempts), "emergency"},
                    {routing.collects_digits(), "enblock"},
                    {routing.number_is_complete(), "sending complete"},
                    {e.completion.inbound, "inbound cc call"},
                    {e.attempt.lookup && !e.incoming.has_call() && !e.outgoing.has_call(),
                     "enum closing"}}),
        lib_string("dial to %2x | call retry %x | sp index %x | hop %x | ect link id %i | cgps %n "
                   "| cdps %n",
                   routing.dial_timeout(), routing.destinations_tried(), 0, setup.hops,
                   e.transfer.ect_link_id, setup.cgps, setup.cdps),
        lib_string("transfer peer %8p | inbound cc entity %8p | sticky transfer %8p",
                   address(e.transfer.peer), address(e.completion.inbound_call), address(nullptr))};
    for (const std::string& line : lines)
        into.put_tail((&line == lines ? " relay_entity: " : std::string(31, ' ')) + line + "\r\n");

    const relay_connector* source = e.transfer.source;
    for (const auto& [label, leg] :
         std::initializer_list<std::pair<const char*, const relay_connector*>>{
             {"call", &e.outgoing},
             {"accept", &e.incoming},
             {"transfer source", source},
             {"transfer destination", source ? &source->other() : nullptr},
             {"release on connect ack", e.incoming.replaces}})
        if (leg)
            into.put_tail(leg_dump(label, *leg));
}

} // namespace tarv_os
