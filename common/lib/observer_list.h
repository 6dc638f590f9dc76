// Observers of something that may come and go, and take the list with them, while they are told.
//
//     struct line_observer : observer {
//         virtual void line_down() = 0;
//     };
//     observer_list<line_observer> observers;
//     observers.tell(&line_observer::line_down);
#pragma once

#include <cstdint>
#include <functional>

namespace tarv_os {

class observer_list_base;

// Base of an interface for observers. One stands in one list at a time, and leaves it at its end.
class observer {
public:
    observer() = default;
    observer(const observer&) = delete;
    observer& operator=(const observer&) = delete;

    bool observing() const { return list_; }
    void stop_observing();

protected:
    ~observer() { stop_observing(); }

private:
    friend class observer_list_base;

    observer_list_base* list_ = nullptr;
    observer* next_ = nullptr;
    observer* previous_ = nullptr;
    uint64_t number_ = 0; // rises along the list
};

class observer_list_base {
public:
    observer_list_base(const observer_list_base&) = delete;
    observer_list_base& operator=(const observer_list_base&) = delete;

    bool empty() const { return !first_; }

protected:
    observer_list_base() = default;
    ~observer_list_base();

    void add(observer& added);
    void remove(observer& removed);
    observer* first() const { return first_; }
    bool holds(const observer* candidate) const;

    // Visits those who are in the list at its start and still there at their turn.
    class walk {
    public:
        explicit walk(const observer_list_base& list);
        walk(const walk&) = delete;
        ~walk();
        observer* next();

    private:
        friend class observer_list_base;
        const observer_list_base* list_; // null when it has gone
        walk* outer_;
        observer* next_;
        uint64_t last_number_;
    };

private:
    friend class observer;

    observer* first_ = nullptr;
    observer* last_ = nullptr;
    uint64_t last_number_ = 0;
    mutable walk* walks_ = nullptr; // the innermost of those under way
};

// Owns none of its observers, and tells them in the order in which they came.
template <class Observer>
class observer_list : public observer_list_base {
public:
    void add(Observer& added) { observer_list_base::add(added); }           // out of any other list
    void remove(Observer& removed) { observer_list_base::remove(removed); } // if it is in this one
    Observer* first() const { return static_cast<Observer*>(observer_list_base::first()); }
    // Also for one that may have ended; the newest is found at once.
    bool holds(const Observer* candidate) const { return observer_list_base::holds(candidate); }

    // Calls a member of each, or a function with each. Who is added meanwhile isn't told.
    template <class Message, class... Values>
    void tell(Message message, Values&&... values) const {
        for (walk all(*this); observer* next = all.next();)
            std::invoke(message, static_cast<Observer&>(*next), values...);
    }
};

} // namespace tarv_os
