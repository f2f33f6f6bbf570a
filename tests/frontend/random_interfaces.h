// Interfaces at random: their tables, the methods of these and their functions have any order, and functions
// call methods of other interfaces. The test writes the program in the language of its client, declarations
// first. It turns a number into another one, by what the functions do that the client binds.
#pragma once

#include "shared/draws.h"

#include <algorithm>
#include <map>
#include <vector>

namespace OXA::TestTools {

class RandomInterfaces : Draws
{
public:
    struct Interface
    {
        std::vector<uint32_t> tables;
        uint32_t first, count, methods;
    };
    struct Statement
    {
        uint32_t added; // to twice the number, or else:
        const Interface* called = nullptr;
        uint32_t element = 0, method = 0;
        bool isForOdd = false; // numbers; others stay what they are
    };
    using Code = std::vector<Statement>;

    explicit RandomInterfaces(uint32_t seed) : Draws(seed)
    {
        const uint32_t count = 2 + Below(5);
        for (uint32_t i = 0; i < count; ++i)
            order_.push_back(i);
        Shuffle(order_);
        for (uint32_t i = 1 + Below(5); i-- > 0;)
            MakeTable();
        for (uint32_t i = 1 + Below(4); i-- > 0;)
            MakeInterface();
        for (uint32_t i = 0; i < count; ++i)
            functions[order_[i]] = MakeCode(i + 1, 1 + Below(3));
        main = MakeCode(0, 1 + Below(4));
    }
    RandomInterfaces(const RandomInterfaces&) = delete;

    std::vector<std::vector<uint32_t>> tables; // functions, by method
    std::vector<Interface> interfaces;
    std::map<uint32_t, Code> functions; // by number
    Code main;
    std::vector<uint32_t> bound; // a table for each interface, with those of arrays

    uint32_t ResultFor(uint32_t number) const { return Run(main, number); }

private:
    // Functions call those behind them in the order.
    void MakeTable()
    {
        const auto count = static_cast<uint32_t>(order_.size()), first = Below(count);
        tables.emplace_back();
        for (uint32_t methods = 1 + Below(3) / 2; methods-- > 0;)
            tables.back().push_back(order_[first + Below(count - first)]);
    }

    void MakeInterface()
    {
        Interface made = {{}, static_cast<uint32_t>(bound.size()), 1 + Below(4) / 3, 2};
        for (uint32_t count = 1 + Below(3); count-- > 0;) {
            made.tables.push_back(Below(static_cast<uint32_t>(tables.size())));
            made.methods = std::min(made.methods, static_cast<uint32_t>(tables[made.tables.back()].size()));
        }
        for (uint32_t i = 0; i < made.count; ++i)
            bound.push_back(made.tables[Below(static_cast<uint32_t>(made.tables.size()))]);
        interfaces.push_back(made);
    }

    bool MayCall(uint32_t firstCallable, const Interface& interface, uint32_t method) const
    {
        return std::ranges::all_of(interface.tables, [&](uint32_t table) {
            return std::ranges::find(order_, tables[table][method]) - order_.begin() >= firstCallable;
        });
    }

    Code MakeCode(uint32_t firstCallable, uint32_t statements)
    {
        Code code;
        while (statements-- > 0) {
            Statement& made = code.emplace_back(Statement{1 + Below(9)});
            const Interface& called = interfaces[Below(static_cast<uint32_t>(interfaces.size()))];
            const uint32_t method = Below(called.methods);
            if (!Chance(4) && MayCall(firstCallable, called, method))
                made = {0, &called, Below(called.count), method, Chance(3)};
        }
        return code;
    }

    uint32_t Run(const Code& code, uint32_t x) const
    {
        for (const Statement& s : code)
            if (!s.called)
                x = 2 * x + s.added;
            else if (!s.isForOdd || x % 2 != 0)
                x = Run(functions.at(tables[bound[s.called->first + s.element]][s.method]), x);
        return x;
    }

    std::vector<uint32_t> order_; // of functions, by their number
};

} // namespace OXA::TestTools
