// Reads from the call records of a relay who has talked with whom, and for how long.
//
// A record with the event "Rel" or "X" ends a conversation, and may come once for each leg. If a
// user joins two calls, one call ends, and its record names the call that continues. In that call
// the user is replaced by the other party, so its record stands for two conversations or more.
#pragma once

#include "common/lib/str.h"

#include <map>
#include <regex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace tarv_os {

struct billed_talk {
    std::set<std::string> numbers;
    uint32_t from = 0, until = 0; // dates in seconds
    auto operator<=>(const billed_talk&) const = default;

    std::string text() const {
        return lib_string("%s with %s, %u to %u", *numbers.begin(), *numbers.rbegin(), from, until);
    }
};

class billing {
public:
    // A number outside may be recorded with or without the prefix that leads there.
    static std::string number_inside(const std::string& number) {
        return number.substr(std::min(number.find_first_not_of('0'), number.size()));
    }

    void read(const std::string& records) {
        for (const std::string_view line : str::split(records, '\n'))
            if (str::contains(line, ":Rel&") || str::contains(line, ":X&"))
                read_record(std::string(line));
    }
    std::multiset<billed_talk> all;

private:
    struct replacement {
        std::string leg, party; // the party that left
        uint32_t when;
    };

    static std::string field(const char* name, const std::string& record) {
        const std::regex wanted(lib_string("[?&]%s=([^&]*)", name));
        std::smatch found;
        return std::regex_search(record, found, wanted) ? std::string(found[1]) : "";
    }
    static uint32_t date(const char* name, const std::string& record) {
        return str::to_unsigned(field(name, record));
    }

    void read_record(const std::string& record) {
        std::map<std::string, std::string> parties{{"A", number_inside(field("src_cgpn", record))},
                                                   {"B", number_inside(field("dst_cdpn", record))}};
        const std::string call = field("ref", record), leg = field("event", record).substr(0, 1);
        const uint32_t connected = date("connect_time", record);
        if (const std::string continues = field("xref", record); !continues.empty())
            replaced_[continues].push_back(
                {field("xleg", record), parties[leg], date("time", record)});
        if (!connected)
            return;
        const uint32_t ended = date("disc_time", record),
                       from = std::max(connected, std::exchange(billed_until_[call], ended));
        uint32_t until = ended;
        std::vector<replacement> earlier = std::exchange(replaced_[call], {});
        for (; !earlier.empty() && earlier.back().when > from; earlier.pop_back()) {
            add(parties, earlier.back().when, until);
            until = earlier.back().when;
            parties[earlier.back().leg] = earlier.back().party;
        }
        add(parties, from, until);
    }
    void add(std::map<std::string, std::string>& parties, uint32_t from, uint32_t until) {
        if (from != until)
            all.insert({{parties["A"], parties["B"]}, from, until});
    }

    std::map<std::string, uint32_t> billed_until_;             // by call
    std::map<std::string, std::vector<replacement>> replaced_; // by the call that continued
};

} // namespace tarv_os
