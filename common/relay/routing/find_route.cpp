#include "common/lib/str.h"
#include "common/relay/interface/gk_interface_table.h"
#include "common/relay/routing/routing.h"

namespace tarv_os {

namespace {

// One search through the routes. After the search has selected a map, it continues, to find out
// whether there is another destination for a retry. The second pass skips all maps with a
// destination: it only finds out whether a map that rewrites numbers would match a longer number.
class route_search {
public:
    route_search(const gk_route_table& routes, const gk_interface_table& interfaces,
                 const gk_route_request& request, const route_trace& trace)
        : routes_(routes), interfaces_(interfaces), request_(request), trace_(trace),
          skip_(request.skip) {
        result_.calling = request.calling;
        result_.diverting = request.diverting;
        result_.sending_complete = request.sending_complete;
    }

    gk_route_result run() {
        next step = next::map;
        for (; pass_ < 2 && step != next::end && step != next::result; ++pass_)
            step = run_pass();
        if (step != next::result)
            conclude();
        return std::move(result_);
    }

private:
    using outcome = gk_route_result::outcome;
    enum class next { map, route, pass, end, result };

    // ---- The trace

    template <class... Values>
    void trace(const char* message, format_for<Values...> format = "",
               const Values&... values) const {
        if (!trace_)
            return;
        const auto short_id = [](const std::string& id) { return id.substr(0, 4); };
        std::string line = lib_string("%s ", message);
        if (route_)
            line += "route=" + short_id(lib_string("%I", route_->id)) + " ";
        if (map_)
            line += lib_string("map=%u%s dest='%s' in='%s'->out='%s' ", map_place_,
                               map_->text.empty() ? "" : ":'" + str::url_decode(map_->text) + "'",
                               short_id(map_->dst.text()), map_->in, map_->out);
        trace_(line + lib_string(format, values...));
    }
    template <class... Values>
    void trace_until_found(const char* message, format_for<Values...> format = "",
                           const Values&... values) const {
        if (!found_)
            trace(message, format, values...);
    }
    next skip_map(const char* reason) const {
        trace("CONTINUE TO NEXT MAP", "reason=%s", reason);
        return next::map;
    }

    // ---- The search

    next run_pass() {
        number_ = request_.called;
        route_ = nullptr;
        map_ = nullptr;
        if (pass_)
            trace_until_found("NEXT TRY", "retry_count=%u", pass_);
        for (const auto& route : routes_.routes()) {
            if (!(route->sources & request_.source))
                continue;
            route_ = route.get();
            map_ = nullptr;
            trace_until_found("EVAL ROUTE");
            next step = next::map;
            for (map_place_ = 0; step == next::map && map_place_ < route->maps.size();) {
                map_ = route->maps[map_place_++].get();
                step = try_map(*map_);
            }
            if (step != next::map && step != next::route)
                return step;
        }
        return next::pass;
    }

    next try_map(const gk_map& map) {
        trace_until_found("EVAL MAP");
        if (map.flags.has(map_flag::disabled)) {
            trace_until_found("MAP DISABLED, CONTINUE TO NEXT MAP");
            return next::map;
        }
        const bool by_diverting = map.flags.has(map_flag::by_diverting);
        const auto match =
            by_diverting ? match_map_completely(map, result_.diverting) : match_map(map, number_);
        if (!match) {
            trace_until_found("SKIP MAP(CDPN-MATCH NOT OK)");
            return next::map;
        }
        if (by_diverting && !found_)
            number_ = std::exchange(result_.diverting, {});
        trace_until_found("MAP(CDPN-MATCH OK)");

        if (!found_ && !match->incomplete && !map.counter.empty() && !request_.is_placed &&
            routes_.calls_on(map.counter) >= map.limit)
            return pass_full_counter(map);
        if (!found_ && match->incomplete && result_.sending_complete)
            return skip_map("'incomplete/sending-complete' found=false");
        if (map.dst.is == map_destination::kind::map)
            return apply_rewriting_map(map, *match);
        if (pass_) {
            trace_until_found("CONTINUE TO NEXT MAP", "reason='try_count:%u>0'", pass_);
            return next::map;
        }
        if (found_)
            return on_alternative(map);
        return map.dst.is == map_destination::kind::disc ? disconnect(map, *match)
                                                         : try_destination(map, *match);
    }

    static next next_after(const gk_map& map) {
        if (map.flags.has(map_flag::final))
            return next::pass;
        return map.flags.has(map_flag::stop) ? next::route : next::map;
    }

    next pass_full_counter(const gk_map& map) {
        result_.cause = routing_cause(cause_channel_unavailable);
        trace(next_after(map) == next::map ? "CALL-LIMIT REACHED, CONTINUE TO NEXT MAP"
                                           : "CALL-LIMIT REACHED, CONTINUE TO NEXT ROUTE",
              "counter='%s':%u>=%u", map.counter, routes_.calls_on(map.counter), map.limit);
        return next_after(map);
    }

    next apply_rewriting_map(const gk_map& map, const map_match& match) {
        if (!found_ && !apply_cgpn_maps(map, result_.calling, result_.diverting))
            return skip_map("'verify cgpn failed'");
        if (match.incomplete) {
            trace_until_found("CONTINUE TO NEXT ROUTE", "'processed MAP interface'");
            if (found_)
                result_.final = false;
            else
                choose(map, outcome::incomplete);
            return next::end;
        }
        if (!rewriting_stopped_) {
            number_ = rewrite_called(map, match);
            if (!found_ && !result_.enblock) {
                apply_enblock(map);
                enblock_by_map_ = result_.enblock;
                if (result_.enblock)
                    end_at_hash(map, match.rest);
            }
        }
        rewriting_stopped_ |= map.flags.has(map_flag::stop);
        trace_until_found("CONTINUE TO NEXT MAP", "reason='processed MAP interface'");
        return next::map;
    }

    next disconnect(const gk_map& map, const map_match& match) {
        if (match.incomplete) {
            result_.is = outcome::incomplete;
            trace("STOP(false)", "reason='processed DISC interface' incomplete=true");
            return next::result;
        }
        if (!apply_cgpn_maps(map, result_.calling, result_.diverting))
            return skip_map("'MAP CGPN FAILED',processed DISC interface");
        result_.cause = routing_cause(map.cause);
        result_.barred = true;
        trace("STOP(false)", "reason='processed DISC interface' cause=%u", map.cause);
        return next::result;
    }

    next on_alternative(const gk_map& map) {
        party_number calling = result_.calling, diverting = result_.diverting;
        if (!apply_cgpn_maps(map, calling, diverting))
            return skip_map("'verify cgpn failed' found=false");
        result_.final = false;
        return next::end;
    }

    next try_destination(const gk_map& map, const map_match& match) {
        const bool names_one = map.dst.is == map_destination::kind::interface;
        gk_interface* const destination = names_one ? interfaces_.find(map.dst.id) : nullptr;
        if (!destination || destination->settings().disabled || !destination->sig())
            return skip_map("'destination interface unavailable'");
        party_number calling = result_.calling, diverting = result_.diverting;
        if (!apply_cgpn_maps(map, calling, diverting))
            return skip_map("'verify cgpn failed'");
        if (skip_) {
            --skip_;
            if (next_after(map) == next::map)
                return skip_map("'retry>0' found=false");
            trace("CONTINUE TO NEXT ROUTE", "reason='retry>0' final-map=true found=false");
            return next_after(map);
        }
        choose(map, match.incomplete ? outcome::incomplete : outcome::found);
        if (match.incomplete)
            return next::end;

        result_.destination = destination;
        result_.calling = calling;
        result_.diverting = diverting;
        if (!result_.enblock)
            apply_enblock(map);
        if (result_.enblock)
            collect_enblock(map, match.rest);
        result_.called = rewrite_called(map, match);
        trace("APPLY CDPN-MAP", "in='%n'->out='%n'", number_, result_.called);
        set_name(map);
        found_ = true;
        return next::map;
    }

    void choose(const gk_map& map, outcome is) {
        result_.map = &map;
        result_.is = is;
        chosen_route_ = route_;
        chosen_place_ = map_place_;
    }

    void conclude() {
        route_ = chosen_route_;
        map_ = result_.map;
        map_place_ = chosen_place_;
        if (!map_)
            return trace("STOP(false)", "reason='no map found'");
        if (result_.is == outcome::incomplete)
            return trace("STOP(true)", "reason='incomplete'");
        result_.final &= !map_->flags.has(map_flag::preempts);
        if (!map_->counter.empty())
            trace("SUCCESS", "counter='%s':%u<%u", map_->counter, routes_.calls_on(map_->counter),
                  map_->limit);
    }

    // ---- The called number

    party_number rewrite_called(const gk_map& map, const map_match& match) {
        rewritten_number made = rewrite(map, number_, match, party_number::isdn_plan);
        if (!found_ && !made.post_dial.empty())
            result_.post_dial = std::move(made.post_dial);
        return made.number;
    }

    void apply_enblock(const gk_map& map) {
        result_.dial_timeout = map.dial_timeout;
        result_.enblock = map.flags.has(map_flag::enblock);
    }

    // Returns false if the number has no "#".
    bool end_at_hash(const gk_map& map, size_t from) {
        const size_t hash = number_.digits().find('#', from);
        if (hash == std::string_view::npos)
            return false;
        if (!map.flags.has(map_flag::keep_hash))
            number_ = with_digits(number_, number_.digits().substr(0, hash));
        result_.sending_complete = true;
        return true;
    }

    void collect_enblock(const gk_map& map, size_t rest) {
        if (result_.sending_complete) {
            if (map.flags.has(map_flag::keep_hash) && !number_.digits().ends_with('#'))
                number_ = with_digits(number_, std::string(number_.digits()) + '#');
            return;
        }
        trace("ENBLOCK", "cdpn=%n", number_);
        // If there are no digits to be sent yet, don't start the timer for the next digit.
        const std::string_view digits = number_.digits();
        if ((rest >= digits.size() || digits[rest] == '#') && !enblock_by_map_ && map.out.empty())
            result_.enblock = false;
        if (end_at_hash(map, rest))
            return;
        if (map.whole)
            result_.sending_complete = true;
        else
            result_.is = outcome::incomplete;
    }

    // Sets the called name. A degree sign in the map's name stands for the digits, which are then
    // removed from the number.
    void set_name(const gk_map& map) {
        std::u16string name;
        for (const char16_t character : map.name.view()) {
            if (character != u'\u00b0')
                name += character;
            else
                name += str::latin1_to_ucs2(std::exchange(result_.called, {}).digits());
        }
        result_.name = ucs2_text(name);
    }

    // ---- The calling and the diverting number

    party_number rewrite_party(const gk_map& map, const party_number& number,
                               const map_match& match, const char* message) const {
        constexpr int max_octets = 31;
        const party_number made = rewrite(map, number, match, party_number::unknown).number;
        trace(message, "in='%n'->out='%n'", number, made);
        return made.length() <= max_octets ? made : party_number();
    }

    bool apply_to_calling(const gk_map& map, party_number& calling) const {
        const bool verify = map.flags.has(map_flag::verify_cgpn);
        for (const auto& each : map.cgpn_maps) {
            trace("EVAL CGPN-MAP", "cgpn=%n verify=%s in='%s'->out='%s'", calling,
                  verify ? "true" : "false", each->in, each->out);
            const auto match = match_map_completely(*each, calling);
            if (!match || (each->name && each->name != request_.reg_name))
                continue;
            trace("EVAL CGPN-MAP SUCCESS", "in='%s'->out='%s'", each->in, each->out);
            calling = rewrite_party(*each, calling, *match, "APPLY CGPN-MAP");
            return true;
        }
        if (verify)
            trace("EVAL CGPN-MAP FAILED(verify=true)");
        return !verify;
    }

    bool apply_cgpn_maps(const gk_map& map, party_number& calling, party_number& diverting) const {
        if (map.cgpn_maps.empty())
            return true;
        if (!apply_to_calling(map, calling))
            return false;
        for (const auto& each : map.cgpn_maps) {
            trace("EVAL CGPN-MAP", "dgpn=%n in='%s'->out='%s'", diverting, each->in, each->out);
            if (const auto match = match_map_completely(*each, diverting)) {
                diverting = rewrite_party(*each, diverting, *match, "APPLY DGPN-MAP");
                break;
            }
        }
        return true;
    }

    const gk_route_table& routes_;
    const gk_interface_table& interfaces_;
    const gk_route_request& request_;
    const route_trace& trace_;
    gk_route_result result_;

    unsigned pass_ = 0;
    unsigned skip_;       // number of destinations still to be skipped
    party_number number_; // the called number after the maps so far
    bool found_ = false;
    bool rewriting_stopped_ = false;
    bool enblock_by_map_ = false; // a map that only rewrites the number has asked for enblock

    // These members are used only for the trace.
    const gk_to *route_ = nullptr, *chosen_route_ = nullptr;
    const gk_map* map_ = nullptr;
    size_t map_place_ = 0, chosen_place_ = 0;
};

} // namespace

gk_route_result find_route(const gk_route_table& routes, const gk_interface_table& interfaces,
                           const gk_route_request& request, const route_trace& trace) {
    return route_search(routes, interfaces, request, trace).run();
}

} // namespace tarv_os
