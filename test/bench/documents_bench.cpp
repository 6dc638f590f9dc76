// Documents of 1, 10 and 100 calls, as status messages list them. The time for a byte must not grow
// with the length, and stay near that of a loop that looks at each byte twice.
#include "common/lib/json.h"
#include "common/lib/xml.h"

#include <benchmark/benchmark.h>

#include <cstring>

using namespace tarv_os;

static void sizes(benchmark::internal::Benchmark* b) {
    b->ArgName("calls")->Arg(1)->Arg(10)->Arg(100);
}

static packet calls_xml(int count) {
    xml_io doc;
    const auto calls = doc.add_tag(xml_io::none, "calls");
    for (int i = 0; i < count; ++i) {
        const auto call = doc.add_tag(calls, "call");
        doc.add_attrib_int(call, "id", i);
        doc.add_attrib(call, "state", "connected");
        doc.add_attrib(call, "cn", "Anna & Bert");
        doc.add_attrib(call, "e164", "4711");
        doc.add_attrib_bool(call, "secure", true);
        doc.add_content(doc.add_tag(call, "text"), "hello world");
    }
    return doc.encode();
}

static packet calls_json(int count) {
    json_io doc;
    const auto calls = doc.add_array(doc.add_object(json_io::none, nullptr), "calls");
    for (int i = 0; i < count; ++i) {
        const auto call = doc.add_object(calls, nullptr);
        doc.add_int(call, "id", i);
        doc.add_string(call, "state", "connected");
        doc.add_string(call, "cn", "Anna \"Bert\"");
        doc.add_string(call, "e164", "4711");
        doc.add_bool(call, "secure", true);
        doc.add_string(call, "text", "hello world");
    }
    return doc.encode();
}

template <packet (*make)(int)>
static void build_and_write(benchmark::State& state) {
    int64_t bytes = 0;
    for (auto _ : state)
        bytes += make(static_cast<int>(state.range())).length();
    state.SetBytesProcessed(bytes);
}
BENCHMARK(build_and_write<calls_xml>)->Name("xml_build_and_write")->Apply(sizes);
BENCHMARK(build_and_write<calls_json>)->Name("json_build_and_write")->Apply(sizes);

// Readers cut their text, so each run gets a fresh copy.
template <class Read>
static void read(benchmark::State& state, const packet& document, Read read) {
    const std::string text = document.str();
    std::string buffer;
    for (auto _ : state) {
        buffer = text;
        benchmark::DoNotOptimize(read(buffer.data()));
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}

static void two_looks_at_each_byte(benchmark::State& state) {
    read(state, calls_xml(static_cast<int>(state.range())), [](const char* text) {
        int found = 0;
        for (const char sign : {'<', '&'})
            for (const char* at = text; *at; ++at)
                found += *at == sign;
        return found;
    });
}
BENCHMARK(two_looks_at_each_byte)->Apply(sizes);

static void xml_read(benchmark::State& state) {
    read(state, calls_xml(static_cast<int>(state.range())),
         [](char* text) { return xml_io(text).read(); });
}
BENCHMARK(xml_read)->Apply(sizes);

static void xml_decode(benchmark::State& state) {
    read(state, calls_xml(static_cast<int>(state.range())),
         [](char* text) { return xml_io(text).decode(); });
}
BENCHMARK(xml_decode)->Apply(sizes);

static void json_decode(benchmark::State& state) {
    read(state, calls_json(static_cast<int>(state.range())),
         [](char* text) { return json_io(text).decode(); });
}
BENCHMARK(json_decode)->Apply(sizes);

// One text that comes byte by byte.
static void xml_read_bytewise(benchmark::State& state) {
    const std::string text = "<t>" + std::string(state.range(), 'x') + "</t>";
    std::string buffer;
    for (auto _ : state) {
        buffer.assign(text.size(), 0);
        xml_io doc(buffer.data());
        for (size_t i = 0; i < text.size(); ++i) {
            buffer[i] = text[i];
            benchmark::DoNotOptimize(doc.read());
        }
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}
BENCHMARK(xml_read_bytewise)->ArgName("bytes")->Arg(100)->Arg(10000);
