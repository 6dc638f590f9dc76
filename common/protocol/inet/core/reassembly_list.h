// Pieces of a stream or a datagram that arrive in any order, and may overlap.
#pragma once

#include "common/lib/packet.h"

#include <map>

namespace tarv_os {

// Appends a piece. A small one is copied, because it would keep its whole frame in memory.
inline void join_piece(packet& to, packet data) {
    constexpr int largest_crumb = 64;
    if (data.length() > largest_crumb)
        to.join(std::move(data));
    else
        to.put_tail(data.str());
}

// Collects pieces by position. Position is an ordered type whose values differ by a number of
// bytes. Piece is a type with a member `packet data`.
template <class Position, class Piece>
class reassembly_list {
public:
    // Adds a piece of data. Where two pieces overlap, the bytes of the one that starts first are
    // kept. Returns false if the data has nothing new.
    bool add(Position start, packet data) {
        auto next = pieces_.upper_bound(start);
        auto grown = next == pieces_.begin() ? pieces_.end() : std::prev(next);
        if (grown == pieces_.end() || end_of(grown) < start) {
            if (data.empty())
                return false;
            grown = pieces_.emplace_hint(next, start, std::make_unique<Piece>(std::move(data)));
        } else if (!extend(grown, start, std::move(data))) {
            return false;
        }
        for (; next != pieces_.end() && next->first <= end_of(grown); next = pieces_.erase(next))
            extend(grown, next->first, std::move(next->second->data));
        return true;
    }

    // Removes the data from `start` to the first gap. There must be none before `start`.
    packet take(Position start) {
        if (pieces_.empty() || pieces_.begin()->first != start)
            return {};
        return std::move(pieces_.extract(pieces_.begin()).mapped()->data);
    }

    size_t size() const { return pieces_.size(); }
    void clear() { pieces_.clear(); }

private:
    using map = std::map<Position, std::unique_ptr<Piece>>;

    static Position end_of(typename map::iterator piece) {
        return piece->first + piece->second->data.length();
    }
    static bool extend(typename map::iterator piece, Position start, packet data) {
        data.drop_head(end_of(piece) - start);
        const bool more = !data.empty();
        join_piece(piece->second->data, std::move(data));
        return more;
    }

    map pieces_; // pieces that neither overlap nor touch
};

} // namespace tarv_os
