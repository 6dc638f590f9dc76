// A fax of two pages over T.38 with an independent terminal. Packets may get lost, and the terminal
// may fall silent at any time. On a good line all pages must arrive, and the fax call must always
// end.
#include "test/stories/story.h"
#include "test/unit/media/fax/fax_call.h"
#include "test/unit/media/fax/fax_pages.h"

namespace tarv_os {

namespace {

class fax : public story {
public:
    explicit fax(unsigned seed) : story(seed) {
        const far::page page = test_page(pick({3, 100, 300}));
        pages_ = {page, page};
        const bool corrects = one_in(2);
        tell(lib_string("the PBX %s, %s error correction", receives_ ? "receives" : "sends",
                        corrects ? "with" : "without"));
        if (loses_one_in_)
            tell(lib_string("one packet in %u is lost", loses_one_in_));
        if (!receives_)
            call_.drive->files["/f"] = sff_start + sff_page_of(page) + sff_page_of(page) + sff_end;
        call_.order(receives_ ? "/f?direction=incoming" : "/f?direction=outgoing");
        call_.connect(coder::t38udp);
        other_.emplace(receives_ ? pages_ : std::vector<far::page>(), far::fax::settings{corrects});
    }

    void step() override {
        if (!is_silent_ && one_in(100)) {
            tell(lib_string("the other side falls silent after %u s", seconds_));
            is_silent_ = true;
        }
        ++seconds_;
        for (uint32_t tick = 0; tick < ticks_per_second; ++tick)
            call_.exchange(*other_, [&](std::string& packet) {
                if (!arrives())
                    packet.clear();
            });
    }

    void end() override {
        tell(lib_string("after %u s nothing more is heard", seconds_));
        run_for(1800 * ticks_per_second);
        if (!str::contains(call_.received, "DISC"))
            wrong("the fax never ends", call_.received);
        if (is_silent_ || loses_one_in_)
            return;
        if (other_->outcome() != "OK")
            wrong("the other side isn't content without packet loss", other_->outcome());
        const std::vector<far::page> arrived =
            receives_ ? pages_of_sff(call_.drive->files["/f"]) : other_->received();
        if (arrived != pages_)
            wrong("pages are wrong without packet loss", lib_string("%u pages", arrived.size()));
    }

private:
    bool arrives() { return !is_silent_ && !(loses_one_in_ && one_in(loses_one_in_)); }

    const bool receives_ = one_in(2);
    // Loses one packet in so many; 0: loses none.
    const unsigned loses_one_in_ = pick({0, 0, 200, 50, 10});
    bool is_silent_ = false;
    unsigned seconds_ = 0;
    std::vector<far::page> pages_;
    fax_call call_;
    std::optional<far::fax> other_;
};

const plays<fax> known("fax", {.stories = 100, .steps = 120});

} // namespace

} // namespace tarv_os
