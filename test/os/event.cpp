#include "common/os/event.h"

#include "common/lib/format.h"
#include "common/os/debug.h"
#include "test/os/event_queue.h"

#include <cstdlib>
#include <deque>

#if defined(__SANITIZE_ADDRESS__)
constexpr bool storage_is_quarantined = true; // the sanitizer keeps freed storage apart itself
#else
constexpr bool storage_is_quarantined = false;
#endif

namespace tarv_os {

namespace {

// The addresses of all living serials: an open hash table that is at most half full.
class serial_set {
public:
    void insert(const serial* s) {
        if (2 * ++used_ > slots_.size())
            grow();
        slots_[slot_of(s)] = s;
    }

    bool contains(const serial* s) const { return s && !slots_.empty() && slots_[slot_of(s)] == s; }

    void erase(const serial* s) {
        size_t hole = slot_of(s);
        slots_[hole] = nullptr;
        --used_;
        // Whatever was pushed past the hole moves back, so that searches still reach it.
        for (size_t i = next(hole); slots_[i]; i = next(i)) {
            const serial* pushed = std::exchange(slots_[i], nullptr);
            slots_[slot_of(pushed)] = pushed;
        }
    }

private:
    size_t next(size_t i) const { return (i + 1) & (slots_.size() - 1); }
    size_t slot_of(const serial* s) const { // where it is, or where it belongs
        size_t i = (reinterpret_cast<uintptr_t>(s) * 0x9e3779b97f4a7c15u >> 20) & (slots_.size() - 1);
        while (slots_[i] && slots_[i] != s)
            i = next(i);
        return i;
    }
    void grow() {
        std::vector<const serial*> old(std::max<size_t>(64, 2 * slots_.size()));
        old.swap(slots_);
        for (const serial* s : old)
            if (s)
                slots_[slot_of(s)] = s;
    }

    std::vector<const serial*> slots_;
    size_t used_ = 0;
};

serial_set& living() {
    static auto& set = *new serial_set; // static serials outlive every other order of destruction
    return set;
}

} // namespace

class event_queue {
public:
    static constinit event_queue instance;

    constexpr event_queue() = default;

    void put(serial& receiver, event e) {
        detail::event_record* record = e.record_.release();
        record->receiver = &receiver;
        (newest_ ? newest_->next : oldest_) = record;
        newest_ = record;
        (receiver.last_waiting_ ? receiver.last_waiting_->next_for_receiver : receiver.waiting_) =
            record;
        receiver.last_waiting_ = record;
        ++queued_;
    }

    void run() {
        while (detail::event_record* record = oldest_) {
            oldest_ = record->next;
            if (!oldest_)
                newest_ = nullptr;
            event e(record);
            if (serial* receiver = record->receiver) {
                receiver->waiting_ = record->next_for_receiver;
                if (!receiver->waiting_)
                    receiver->last_waiting_ = nullptr;
                receiver->serial_event(record->sender, e);
            }
            e = {};
            ++handled_;
            free_storage();
        }
    }

    void drop_for(serial& gone) {
        for (detail::event_record* at = gone.waiting_; at; at = at->next_for_receiver)
            at->receiver = nullptr;
    }

    void free_later(void* storage) {
        if (storage_is_quarantined || handled_ == queued_)
            std::free(storage);
        else
            waiting_storage().push_back({storage, queued_});
    }

private:
    struct old_storage {
        void* storage;
        uint64_t last_event; // the number of the youngest event that may name it
    };
    static std::deque<old_storage>& waiting_storage() {
        static auto& all = *new std::deque<old_storage>;
        return all;
    }
    void free_storage() {
        auto& waiting = waiting_storage();
        for (; !waiting.empty() && waiting.front().last_event <= handled_; waiting.pop_front())
            std::free(waiting.front().storage);
    }

    detail::event_record* oldest_ = nullptr;
    detail::event_record* newest_ = nullptr;
    uint64_t queued_ = 0;
    uint64_t handled_ = 0;
};

constinit event_queue event_queue::instance;

void free_after_waiting_events(void* storage) noexcept {
    event_queue::instance.free_later(storage);
}

void serial_queue_run() {
    event_queue::instance.run();
}

// ---- Events

detail::event_record::~event_record() = default;

void detail::event_record::trace(trace_text& out) const {
    if (type->name)
        out.print("%s", type->name);
    else
        out.print("event type = %x", type->number);
}

event event::clone() const {
    event made(record_ ? record_->clone() : nullptr);
    if (record_)
        made.record_->context = record_->context;
    return made;
}

void event::trace(trace_text& out) const {
    if (record_)
        record_->trace(out);
}

// ---- Serials

static uint64_t serials_made = 0;

serial_ref::serial_ref(serial* to)
    : serial_(serial_is_alive(to) ? to : nullptr), number_(serial_ ? serial_->number_ : 0) {}

serial* serial_ref::get() const {
    return serial_is_alive(serial_) && serial_->number_ == number_ ? serial_ : nullptr;
}

serial::serial(const char* name, uint16_t level, bool traced, module_entity* owner)
    : trace(traced), name_(name), level_(level), owner_(owner), number_(++serials_made) {
    living().insert(this);
}

serial::serial(const serial& parent, const char* name, uint16_t level)
    : serial(name, level, false, parent.owner_) {}

serial::~serial() {
    if (delete_watcher)
        delete_watcher->serial_destroyed(*this);
    living().erase(this);
    event_queue::instance.drop_for(*this);
}

bool serial_is_alive(const serial* candidate) {
    return living().contains(candidate);
}

void serial::serial_event(serial*, event&) {}
void serial::serial_timeout(context_t) {}
void serial::serial_timeoutx(p_timer&, context_t) {}

bool serial::bind(serial& user, context_t context) {
    if (user_.get())
        return false;
    user_ = &user;
    user_context_ = context;
    return true;
}

void serial::unbind() {
    user_ = {};
}

// Traces the event and lets whoever answers at once have it. False: it goes into the queue.
bool serial::handled_at_once(serial& receiver, event& e) {
    if (!e || !serial_is_alive(&receiver))
        return true;
    if (trace)
        debug::trace_event(*this, receiver, e);
    address(receiver, e);
    if (receiver.watcher)
        receiver.watcher->event_sent(receiver, *this, e);
    else if (e.type()->query)
        receiver.serial_event(this, e);
    else
        return false;
    return true;
}

void serial::address(serial& receiver, event& e) {
    e.record_->sender = this;
    e.record_->context = &receiver == user_.get() ? user_context_ : 0;
}

void serial::send(serial& receiver, event e) {
    if (!handled_at_once(receiver, e))
        event_queue::instance.put(receiver, std::move(e));
}

void serial::send(const serial_ref& receiver, event e) {
    if (serial* living = receiver.get())
        send(*living, std::move(e));
}

void serial::ask(serial& receiver, event& question) {
    handled_at_once(receiver, question);
}

void serial::send_bound(event e) {
    send(user_, std::move(e));
}

void serial::post(serial& receiver, event e) {
    if (!e || !serial_is_alive(&receiver))
        return;
    if (receiver.trace)
        debug::trace_event(*this, receiver, e);
    address(receiver, e);
    event_queue::instance.put(receiver, std::move(e));
}

} // namespace tarv_os
