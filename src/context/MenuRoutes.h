// Routes for menu commands: they make another context carry out a command that was chosen in a window of this one.
// Without a route, the context does it itself.
#pragma once
#include <cstdint>
#include <map>

class MenuRoutes {
public:
    static constexpr uint64_t kNoRoute = UINT64_MAX;
    explicit MenuRoutes(uint64_t owner) : m_owner(owner) {}
    // Set a route. to: a context; 0 for the default one; kNoRoute, or the owner, removes the route. 1: there is no such
    // context.
    int32_t SetCommandRoute(int32_t command, uint64_t to) { return Set(m_commands, command, to); }
    int32_t SetMenuRoute(int32_t menu, uint64_t to) { return Set(m_menus, menu, to); }

private:
    using Table = std::map<int32_t, uint64_t>;
    friend uint64_t RouteMenuCommand(uint64_t context, int32_t command, int32_t menu);
    int32_t Set(Table& table, int32_t id, uint64_t to);
    uint64_t Find(const Table& table, int32_t id) const;

    const uint64_t m_owner;
    Table m_commands, m_menus;
};

// Finds the context for a command by the command's number, or else by that of its menu. Context 0 has no routes.
uint64_t RouteMenuCommand(uint64_t context, int32_t command, int32_t menu);
