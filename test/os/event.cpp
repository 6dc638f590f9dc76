#include "common/os/event.h"

#include "common/lib/format.h"
#include "common/os/debug.h"
#include "common/os/retire.h"
#include "test/os/event_queue.h"
#include "test/os/identity.h"
#include "test/os/spare_storage.h"

#include <cstdlib>
#include <deque>

namespace tarv_os {

namespace {

// The addresses of all living serials. It is a hash table with open addressing, at most half full,
// because it is searched twice for every event.
class serial_set {
public:
    bool contains(const serial* s) const { return s && slots_[slot_of(s)] == s; }

    void insert(const serial* s) {
        if (2 * ++used_ > mask_)
            grow();
        slots_[slot_of(s)] = s;
    }

    void erase(const serial* s) {
        size_t hole = slot_of(s);
        slots_[hole] = nullptr;
        --used_;
        // Searches stop at an empty slot, so addresses stored after the hole must move into it if a
        // search for them would pass it.
        while (slots_[hole = (hole + 1) & mask_]) {
            const serial* pushed = std::exchange(slots_[hole], nullptr);
            slots_[slot_of(pushed)] = pushed;
        }
    }

private:
    size_t slot_of(const serial* s) const { // slot of the serial, or the free slot for it
        size_t i = reinterpret_cast<uintptr_t>(s) * 0x9e3779b97f4a7c15u >> 32 & mask_;
        while (slots_[i] && slots_[i] != s)
            i = (i + 1) & mask_;
        return i;
    }
    void grow() {
        const std::span old(slots_, mask_ + 1);
        mask_ = std::max<size_t>(63, 2 * mask_ + 1);
        slots_ = new const serial*[mask_ + 1]();
        for (const serial* s : old)
            if (s)
                slots_[slot_of(s)] = s;
        if (old.data() != &nothing_)
            delete[] old.data();
    }

    const serial* nothing_ = nullptr;
    const serial** slots_ = &nothing_;
    size_t mask_ = 0;
    size_t used_ = 0;
};

constinit serial_set living; // never destroyed, because static serials may live longest

} // namespace

class event_queue {
public:
    static constinit event_queue instance;

    constexpr event_queue() = default;

    void put(serial& receiver, event e) {
        detail::event_record* record = e.record_.release();
        record->receiver = &receiver;
        record->receiver_number = receiver.number_;
        record->next = nullptr;
        (newest_ ? newest_->next : oldest_) = record;
        newest_ = record;
        ++queued_;
    }

    void run() {
        delete_retired();
        while (detail::event_record* record = oldest_) {
            oldest_ = record->next;
            if (!oldest_)
                newest_ = nullptr;
            ++handlers_running_;
            deliver(event(record));
            --handlers_running_;
            delete_retired();
            ++handled_;
            while (old_storage_ && old_storage_->last_event <= handled_)
                std::free(std::exchange(old_storage_, old_storage_->next));
        }
    }

    void free_later(void* storage) {
        if (storage_is_quarantined || handled_ == queued_)
            return std::free(storage);
        auto* old = new (storage) old_storage{queued_};
        (old_storage_ ? newest_storage_->next : old_storage_) = old;
        newest_storage_ = old;
    }

    void delete_later(std::unique_ptr<retirable> object) {
        if (!retired_)
            retired_ = new std::deque<std::unique_ptr<retirable>>;
        retired_->push_back(std::move(object));
    }

private:
    // Describes freed storage, and is stored in that storage itself.
    struct old_storage {
        uint64_t last_event; // newest event that may still refer to the storage
        old_storage* next = nullptr;
    };

    void delete_retired() {
        while (!handlers_running_ && retired_ && !retired_->empty()) {
            const std::unique_ptr<retirable> oldest = std::move(retired_->front());
            retired_->pop_front();
        }
    }

    static void deliver(event e) {
        const detail::event_record& record = *e.record_;
        serial* receiver = record.receiver;
        if (serial_is_alive(receiver) && receiver->number_ == record.receiver_number)
            run_on_its_device(*receiver, [&] { receiver->serial_event(record.sender, e); });
    }

    detail::event_record* oldest_ = nullptr;
    detail::event_record* newest_ = nullptr;
    std::deque<std::unique_ptr<retirable>>* retired_ = nullptr; // created when first needed
    unsigned handlers_running_ = 0;
    uint64_t queued_ = 0;
    uint64_t handled_ = 0;

    old_storage* old_storage_ = nullptr; // linked list from the oldest entry to newest_storage_
    old_storage* newest_storage_ = nullptr;
};

constinit event_queue event_queue::instance;

void free_after_waiting_events(void* storage) noexcept {
    event_queue::instance.free_later(storage);
}

void serial_queue_run() {
    event_queue::instance.run();
}

void retire(std::unique_ptr<retirable> object) {
    if (!object)
        return;
    object->retired_ = true;
    event_queue::instance.delete_later(std::move(object));
}

// ---- Events

detail::event_record::~event_record() = default;

void* detail::event_record::operator new(size_t size) {
    return spare_storage::allocate(size);
}

void detail::event_record::operator delete(void* storage, size_t size) noexcept {
    spare_storage::release(storage, size);
}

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
    living.insert(this);
}

serial::serial(const serial& parent, const char* name, uint16_t level)
    : serial(name, level, false, parent.owner_) {}

serial::~serial() {
    if (delete_watcher)
        delete_watcher->serial_destroyed(*this);
    living.erase(this);
}

bool serial_is_alive(const serial* candidate) {
    return living.contains(candidate);
}

void delete_closed(const serial_event_close& e) {
    if (serial_is_alive(e.closing))
        delete e.closing;
}

void delete_closed(const event& e) {
    if (const auto* close = e.as<serial_event_close>())
        delete_closed(*close);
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

// Traces the event, and delivers it if the receiver handles it immediately. Returns false if the
// event must be queued.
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
    const bool to_user = user_.serial_ == &receiver && user_.number_ == receiver.number_;
    e.record_->context = to_user ? user_context_ : 0;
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
