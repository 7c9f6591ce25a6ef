// A square of pixels in which uniform squares take one value; it is built and read by rows or by columns.
//
// Row 0 is the bottom row. What lies outside the lines that were put has no value to rely on.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <new>
#include <span>

class Quadtree {
public:
    // A colour; something of the user's that only a single pixel may have; a node; or nothing yet.
    using Value = std::uint32_t;
    static constexpr Value firstSingle = 8192, firstNode = 1u << 31, undefined = ~Value{0};
    using Node = std::array<Value, 4>; // upper left, upper right, lower left, lower right

    struct Line {
        bool column;
        std::size_t number;
    };

    static bool IsNode(Value value) { return value >= firstNode && value != undefined; }
    static std::size_t Quarter(bool right, bool upper) { return (upper ? 0u : 2u) + (right ? 1u : 0u); }
    Node& node(Value value) { return nodes_[value - firstNode]; }
    const Node& node(Value value) const { return nodes_[value - firstNode]; }
    std::size_t nodeCount() const { return nodes_.size(); }

    Value AddNode(const Node& quarters) { // throws std::bad_alloc
        if (nodes_.size() == undefined - firstNode) throw std::bad_alloc();
        nodes_.push_back(quarters);
        return firstNode + static_cast<Value>(nodes_.size() - 1);
    }

    // Lines of one length, one after the other, with rising or with falling numbers.
    template <class Pixel> void Put(Line line, bool falling, std::span<const Pixel> pixels) {
        Put(root, side, 0, line, falling, pixels);
    }

    // take(value, length) for the pixels from "from" to before "to", in this order.
    template <class Take> void Walk(Line line, std::size_t from, std::size_t to, Take take) const {
        Walk(root, side, 0, line, from, to, take);
    }

    // visit(value, depth) for everything, a node before its quarters.
    template <class Visit> void ForEach(Visit visit) const { ForEach(root, 0, visit); }

    std::size_t side = 1; // a power of two
    Value root = undefined;

private:
    // Of the two that a line crosses in the lower or higher half of a square.
    static std::size_t Crossed(Line line, bool higherHalf, bool second) {
        return line.column ? Quarter(higherHalf, second) : Quarter(second, higherHalf);
    }

    template <class Pixel> void Put(Value& square, std::size_t size, std::size_t start, Line line,
                                    bool falling, std::span<const Pixel> pixels) {
        if (size == 1 || start >= pixels.size()) {
            square = start < pixels.size() ? pixels[start] : 0;
            return;
        }
        const std::size_t half = size / 2;
        const bool higherHalf = (line.number & half) != 0;
        if (!IsNode(square)) {
            const auto within = pixels.subspan(start, std::min(size, pixels.size() - start));
            const Value colour = square == undefined ? within[0] : square;
            if (colour < firstSingle && within[0] == colour &&
                std::equal(within.begin() + 1, within.end(), within.begin())) {
                square = colour;
                return;
            }
            // The quarters that earlier lines have crossed keep the colour.
            const std::size_t earlier = falling ? size - 1 - line.number % size : line.number % size;
            Node quarters;
            for (const bool second : {false, true}) {
                quarters[Crossed(line, falling, second)] = earlier > 0 ? square : undefined;
                quarters[Crossed(line, !falling, second)] = earlier > half ? square : undefined;
            }
            square = AddNode(quarters);
        }
        Node& quarters = node(square);
        Put(quarters[Crossed(line, higherHalf, false)], half, start, line, falling, pixels);
        Put(quarters[Crossed(line, higherHalf, true)], half, start + half, line, falling, pixels);
    }

    template <class Take> void Walk(Value square, std::size_t size, std::size_t start, Line line,
                                    std::size_t from, std::size_t to, Take& take) const {
        if (start >= to || start + size <= from) return;
        if (!IsNode(square)) return take(square, std::min(start + size, to) - std::max(start, from));
        const std::size_t half = size / 2;
        const bool higherHalf = (line.number & half) != 0;
        const Node& quarters = node(square);
        Walk(quarters[Crossed(line, higherHalf, false)], half, start, line, from, to, take);
        Walk(quarters[Crossed(line, higherHalf, true)], half, start + half, line, from, to, take);
    }

    template <class Visit> void ForEach(Value square, std::size_t depth, Visit& visit) const {
        visit(square, depth);
        if (!IsNode(square)) return;
        for (const Value quarter : node(square)) ForEach(quarter, depth + 1, visit);
    }

    std::deque<Node> nodes_; // they stay where they are
};
