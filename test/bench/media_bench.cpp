// The cost of an RTP packet among many calls, and of a fax page depending on its length.
#include "common/media/fax/g3_receiver.h"
#include "common/media/fax/g3_sender.h"
#include "test/bench/ratio.h"
#include "test/unit/rig/media_rig.h"

#include <list>

using namespace tarv_os;

static void rtp_packet_among_many_channels(benchmark::State& state) {
    const stack_kernel kernel;
    const running_time time;
    memory_network net;
    const ip_addr addr = ip_addr::v4(192, 0, 2, 1);
    const media_device device(net, "NET", addr);
    std::list<media_party> all;
    const auto populate = [&](size_t count) {
        while (all.size() < count) {
            media_party& made = all.emplace_back();
            made.open({.flags = channels::no_ice, .addr = addr});
            made.bearer().media_config(made.way_to(made));
        }
        all.resize(count);
    };
    const std::string frame(160, 'x');
    const auto out_and_in = [&] {
        all.front().say(frame);
        if (all.front().take_audio() != frame)
            limit_is_broken(state, "no audio");
    };
    compare_in_turns(state, 1.5, 2, [&](stopwatch& among_many, stopwatch& among_few) {
        populate(10);
        among_few.turns(500, out_and_in);
        populate(10000);
        among_many.turns(500, out_and_in);
    });
}
RATIO_BENCHMARK(rtp_packet_among_many_channels);

namespace {

struct measured_document final : fax_document {
    piece read_document() override {
        const std::string_view part = std::string_view(data).substr(read, 4096);
        read += part.size();
        return {packet(part), read == data.size()};
    }
    void write_document(byte_view more) override { data += more.characters(); }
    void flush_document() override {}
    std::string header_template() const override { return {}; }

    std::string data;
    size_t read = 0;
};

} // namespace

// Sends a page from a file to the line, and receives it into a file.
static void fax_page_by_its_length(benchmark::State& state) {
    const no_script quiet;
    const auto page_of = [](int lines) {
        measured_document file;
        sff_writer writer(file);
        t4_code line;
        for (int run = 0; run < 1728 / 27; ++run)
            line.put_run(27);
        while (lines--)
            writer.write_line({}, line.octets());
        writer.end_document();
        return [file] {
            measured_document from = file, to;
            const fax_identities nobody;
            g3_sender sender(from, nobody);
            g3_receiver receiver(to);
            while (!receiver.receive_data(sender.next_line())) {
            }
        };
    };
    auto long_page = page_of(1000), short_page = page_of(100);
    compare_in_turns(state, 12, 100, [&](stopwatch& longer, stopwatch& shorter) {
        longer.turns(1, long_page);
        shorter.turns(1, short_page);
    });
}
RATIO_BENCHMARK(fax_page_by_its_length);
