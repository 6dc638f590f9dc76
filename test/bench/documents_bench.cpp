// Compares documents that list 100 calls, as status messages do, with others that list ten.
#include "common/lib/document/json.h"
#include "common/lib/document/xml.h"
#include "common/os/debug.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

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
    compare_lengths(state,
                    [](int calls) { return [calls] { benchmark::DoNotOptimize(make(calls)); }; });
}

static void xml_build_and_write(benchmark::State& state) {
    build_and_write<calls_xml>(state);
}
RATIO_BENCHMARK(xml_build_and_write);

static void json_build_and_write(benchmark::State& state) {
    build_and_write<calls_json>(state);
}
RATIO_BENCHMARK(json_build_and_write);

// Readers modify the text that they parse, so each run gets a fresh copy.
template <class Read>
static void read_documents(benchmark::State& state, packet (*make)(int), Read read) {
    compare_lengths(state, [=](int calls) {
        return [read, text = make(calls).str(), buffer = std::string()]() mutable {
            buffer = text;
            if (!read(buffer.data()))
                fail("the document was not read");
        };
    });
}

static void xml_read(benchmark::State& state) {
    read_documents(state, calls_xml,
                   [](char* text) { return xml_io(text).read() == xml_io::result::complete; });
}
RATIO_BENCHMARK(xml_read);

static void xml_decode(benchmark::State& state) {
    read_documents(state, calls_xml, [](char* text) { return xml_io(text).decode(); });
}
RATIO_BENCHMARK(xml_decode);

static void json_decode(benchmark::State& state) {
    read_documents(state, calls_json, [](char* text) { return json_io(text).decode(); });
}
RATIO_BENCHMARK(json_decode);

// Reads a text that arrives byte by byte.
static void xml_read_bytewise(benchmark::State& state) {
    compare_lengths(state, [](int length) {
        return [text = "<t>" + std::string(10 * length, 'x') + "</t>",
                buffer = std::string()]() mutable {
            buffer.assign(text.size(), 0);
            xml_io doc(buffer.data());
            for (size_t i = 0; i < text.size(); ++i) {
                buffer[i] = text[i];
                if ((doc.read() == xml_io::result::complete) != (i + 1 == text.size()))
                    fail("the document was not read");
            }
        };
    });
}
RATIO_BENCHMARK(xml_read_bytewise);
