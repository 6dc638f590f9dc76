// play_stories                       names the players
// play_stories NAME [SEEDS [FIRST]]  prints a wrong story of each kind, shortened; one alone always
// play_stories --brief NAME          plays a short round, and counts
#include "test/stories/story.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <map>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

namespace tarv_os {

namespace {

constexpr unsigned longest_story = 120; // time limit for one story, in seconds
// Time limit for the search for a shorter story with the same fault.
constexpr auto longest_search = std::chrono::minutes(1);

struct player {
    story_length length;
    story_beginning begin;
};
std::map<std::string, player>& players() {
    static std::map<std::string, player> all;
    return all;
}

using step_seeds = std::vector<unsigned>;
struct outcome {
    std::string fault; // empty if the story had no fault
    std::string tale;
};

constexpr char fault_mark[] = "!!! ";

// Collects failed expectations from the shared test code.
struct expectations : testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& result) override {
        const std::string file = result.file_name() ? result.file_name() : "";
        if (result.failed())
            wrong(lib_string("%s:%i", file.substr(file.rfind('/') + 1), result.line_number()),
                  result.message());
    }
};

void play_here(const player& who, unsigned seed, const step_seeds& steps) {
    testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
    delete listeners.Release(listeners.default_result_printer());
    listeners.Append(new expectations);
    const std::unique_ptr<story> told = who.begin(seed);
    for (const unsigned step : steps) {
        told->reseed(step);
        told->step();
    }
    told->reseed(seed);
    told->end();
}

std::string read_all(int from) {
    std::string all;
    char part[4096];
    for (ssize_t size; (size = read(from, part, sizeof part)) > 0;)
        all.append(part, static_cast<size_t>(size));
    return all;
}

outcome play(const player& who, unsigned seed, const step_seeds& steps) {
    int ends[2];
    if (pipe(ends) != 0)
        return {"no pipe", {}};
    const pid_t child = fork();
    if (child == 0) {
        dup2(ends[1], STDOUT_FILENO);
        dup2(ends[1], STDERR_FILENO);
        close(ends[0]);
        alarm(longest_story);
        play_here(who, seed, steps);
        _exit(0);
    }
    close(ends[1]);
    outcome played{{}, read_all(ends[0])};
    close(ends[0]);
    int status = 0;
    waitpid(child, &status, 0);
    if (const size_t at = played.tale.rfind(fault_mark); at != std::string::npos) {
        const size_t from = at + strlen(fault_mark);
        played.fault = played.tale.substr(from, played.tale.find('\n', from) - from);
    } else if (WIFSIGNALED(status)) {
        played.fault = WTERMSIG(status) == SIGALRM
                           ? "never ends"
                           : lib_string("ended by signal %i", WTERMSIG(status));
    } else if (status != 0) {
        played.fault = "the program gave up";
    }
    return played;
}

// Shortens a story: leaves out steps, many at once and then fewer, as long as the same fault
// remains.
outcome shortened(const player& who, unsigned seed, step_seeds steps, outcome shortest) {
    const auto until = std::chrono::steady_clock::now() + longest_search;
    for (size_t part = steps.size() / 2; part > 0; part /= 2)
        for (size_t at = steps.size(); at > 0 && std::chrono::steady_clock::now() < until;) {
            const size_t from = at > part ? at - part : 0;
            step_seeds fewer = steps;
            fewer.erase(fewer.begin() + from, fewer.begin() + at);
            at = from;
            if (outcome again = play(who, seed, fewer); again.fault == shortest.fault) {
                steps = std::move(fewer);
                shortest = std::move(again);
            }
        }
    return shortest;
}

// Plays stories with consecutive numbers. Returns true if none had a fault.
bool play_all(const player& who, unsigned first, unsigned count, bool brief) {
    std::map<std::string, std::vector<unsigned>> faults; // each fault with the seeds of its stories
    unsigned bad = 0;
    for (unsigned number = first; number < first + count; ++number) {
        std::mt19937 numbers(number);
        const auto seed = static_cast<unsigned>(numbers());
        step_seeds steps(who.length.steps);
        for (unsigned& step : steps)
            step = static_cast<unsigned>(numbers());
        outcome played = play(who, seed, steps);
        if (played.fault.empty()) {
            if (count == 1 && !brief)
                printf("Story %u\n%s\n", number, played.tale.c_str());
            continue;
        }
        ++bad;
        std::vector<unsigned>& seeds = faults[played.fault];
        seeds.push_back(number);
        if (!brief && seeds.size() == 1)
            printf("Story %u\n%s\n", number, shortened(who, seed, steps, played).tale.c_str());
        fflush(stdout);
    }
    for (const auto& [fault, seeds] : faults)
        printf("    %zu x %s (%u)\n", seeds.size(), fault.c_str(), seeds.front());
    printf("%u stories, %u wrong\n", count, bad);
    return bad == 0;
}

} // namespace

void add_player(const char* name, story_length length, story_beginning begin) {
    players()[name] = {length, begin};
}

void tell(const std::string& what) {
    printf("    %s\n", what.c_str());
    fflush(stdout);
}

void wrong(const std::string& what, const std::string& details) {
    tell(details);
    printf("%s%s\n", fault_mark, what.c_str());
    fflush(stdout);
    _exit(1);
}

} // namespace tarv_os

int main(int argc, char** argv) {
    using namespace tarv_os;
    testing::InitGoogleTest(&argc, argv);
    const bool brief = argc > 1 && std::string_view(argv[1]) == "--brief";
    const std::vector<std::string> words(argv + 1 + brief, argv + argc);
    if (words.empty()) {
        for (const auto& [name, each] : players())
            printf("%s\n", name.c_str());
        return 0;
    }
    const auto found = players().find(words[0]);
    if (found == players().end()) {
        fprintf(stderr, "play_stories: no player %s\n", words[0].c_str());
        return 2;
    }
    const auto number = [&](size_t word, unsigned otherwise) {
        return word < words.size() ? str::to_unsigned(words[word]) : otherwise;
    };
    const player& who = found->second;
    return play_all(who, number(2, 1), number(1, who.length.stories), brief) ? 0 : 1;
}
