/*
 * Keeps context numbers as the targets of routes and checks them at each lookup, so a route to a
 * context that has closed leads back to the owner.
 */
#include "context/MenuRoutes.h"

#include "context/ContextParts.h"
#include "context/ContextService.h"

int32_t MenuRoutes::Set(Table& table, int32_t id, uint64_t to) {
    // The owner counts only when it isn't 0, because 0 as a target means the default context.
    if (to == kNoRoute || (to && to == m_owner)) {
        table.erase(id);
    } else {
        if (to && !QXContext::Find(to)) return 1;
        table[id] = to;
    }
    return 0;
}

uint64_t MenuRoutes::Find(const Table& table, int32_t id) const {
    const auto route = table.find(id);
    if (route == table.end()) return m_owner;
    if (!route->second) return QXContextGetDefault();
    return QXContext::Find(route->second) ? route->second : m_owner;
}

uint64_t RouteMenuCommand(uint64_t context, int32_t command, int32_t menu) {
    QXContext* const from = QXContext::Find(context);
    if (!from) return QXContextGetDefault();
    const MenuRoutes& routes = from->Parts().routes;
    const uint64_t found = command ? routes.Find(routes.m_commands, command) : context;
    // A menu's route applies only if the command stays here: command 5 without a route, in a menu
    // routed to context 7, goes to 7.
    return found == context && menu ? routes.Find(routes.m_menus, menu) : found;
}
