// Ringback and busy tones by country.
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

using cadence = std::array<uint16_t, 8>;
constexpr uint16_t without_end = ph_event_tone_on::without_end;

// The low bits of a tone's code choose the frequencies.
constexpr uint16_t ringing = 0x8000;
constexpr uint16_t over_speech = 0x6000; // mixed with the audio of the call

struct country {
    const char* title;
    uint16_t ringback_code;
    cadence ringback;
    uint16_t busy_code;
    cadence busy;
};

constexpr std::array<country, tone_set_count> countries{{
    {"EUROPE-PBX", 0, {1000, 3000}, 0, {500, 500}},
    {"EUROPE-PUBLIC", 0, {1000, 4000}, 0, {500, 500}},
    {"US", 5, {2000, 4000}, 6, {500, 500}},
    {"UK", 4, {400, 200, 390, 2010}, 2, {375, 375}},
    {"ITALY-PUBLIC", 0, {1000, 4000}, 0, {500, 500}},
    {"CZECH-PBX", 0, {1000, 4000}, 0, {330, 330}},
    {"CZECH-PUBLIC", 0, {1000, 4000}, 0, {330, 330}},
    {"SWEDEN", 0, {1000, 5000}, 0, {250, 250}},
    {"FRANCE", 0, {1500, 3500}, 0, {500, 500}},
    {"SWISS", 0, {1000, 4000}, 0, {500, 500}},
    {"ITALY-PBX", 0, {1000, 4000}, 0, {500, 500}},
    {"BELGIUM", 0, {1000, 3000}, 0, {500, 500}},
    {"NETHERLANDS", 0, {1000, 4000}, 0, {500, 500}},
    {"NORWAY", 0, {1000, 4000}, 0, {500, 500}},
    {"DENMARK", 0, {1000, 4000}, 0, {250, 250}},
    {"GERMANY", 0, {990, 3990}, 0, {250, 250}},
    {"SPAIN", 0, {1500, 3000}, 0, {200, 200}},
    {"FINLAND", 0, {1000, 4000}, 0, {300, 300}},
    {"AUSTRIA", 0, {1000, 5000}, 0, {400, 400}},
    {"IRELAND", 4, {400, 200, 400, 2000}, 0, {500, 500}},
    {"AUSTRALIA", 4, {400, 200, 400, 2000}, 0, {375, 375}},
    {"NEWZEALAND", 4, {400, 200, 400, 2000}, 2, {500, 500}},
    {"MALAYSIA", 0, {400, 200, 400, 2000}, 0, {500, 500}},
    {"TURKEY", 0, {2000, 4000}, 0, {500, 500}},
    {"RUSSIA", 0, {800, 3200}, 0, {400, 400}},
    {"SOUTH AFRICA", 4, {400, 200, 400, 2000}, 2, {500, 500}},
    {"BRAZIL", 0, {1000, 4000}, 0, {250, 250}},
}};

using tone_set = std::array<ph_event_tone_on, 13>;

constexpr ph_event_tone_on alone(uint16_t code, const cadence& times) {
    return {.tone = code, .value = 500, .cadence = times};
}

constexpr ph_event_tone_on beside(const cadence& times) {
    return {.tone = over_speech, .cadence = times};
}

// All countries share the tones other than ringback and busy.
constexpr tone_set tones_of(const country& c) {
    const ph_event_tone_on ringback = alone(ringing | c.ringback_code, c.ringback);
    return {
        alone(0, {without_end}),                // dial
        alone(0, {400, 40}),                    // special_dial
        ringback,                               // ringback
        ringback,                               // line_ringback
        alone(c.busy_code, c.busy),             // busy
        alone(0, {200, 4800}),                  // hold
        alone(c.busy_code, {250, 250}),         // reorder
        beside({200, 200, 200, 5000}),          // call_waiting
        alone(0, {200, 200, 200, 1000}),        // system1
        alone(0, {100, 100, 100, 1000}),        // system2
        beside({200, 1400}),                    // intrusion
        beside({200, without_end}),             // beep
        alone(0, {100, 100, 100, without_end}), // confirm
    };
}

constexpr std::array<tone_set, tone_set_count> tone_sets = [] {
    std::array<tone_set, tone_set_count> sets{};
    for (size_t i = 0; i < sets.size(); ++i)
        sets[i] = tones_of(countries[i]);
    return sets;
}();

// The names of the tone sets in the order of their numbers, except that the Italian PBX follows the
// public network of Italy.
constexpr std::array<tone_set_name, tone_set_count> names = [] {
    std::array<tone_set_name, tone_set_count> list{};
    size_t next = 0;
    for (int number = 0; number < tone_set_count; ++number) {
        if (number == 4)
            list[next++] = {countries[10].title, 10};
        if (number != 10)
            list[next++] = {countries[number].title, number};
    }
    return list;
}();

} // namespace

const ph_event_tone_on& country_tone(int tone_set, tone which) {
    return tone_sets[tone_set_valid(tone_set)][static_cast<size_t>(which)];
}

std::span<const tone_set_name> tone_set_names() {
    return names;
}

} // namespace tarv_os
