#pragma once

#include "Runtime/Core/InitializeCleanupRecord.h"

#include <compare>
#include <cstdint>

/// Names an interface: a table of plain C functions.
struct InterfaceGUID
{
    uint64_t high;
    uint64_t low;

    auto operator<=>(const InterfaceGUID&) const = default;
};

/// Where native plug-ins and the engine's modules offer each other interfaces. Plug-ins get its address when they are
/// loaded, hence the C functions and their order:
///
///     void* video = GetPluginInterfaceTable().getInterface(&kVideoInterface);
///
/// What is registered stays: a second interface of the same name is ignored. Any thread.
struct PluginInterfaceRegistry
{
    void* (*getInterface)(const InterfaceGUID* guid); ///< null when there is none
    void (*registerInterface)(const InterfaceGUID* guid, void* interface);
    void* (*getInterfaceByHalves)(uint64_t high, uint64_t low);
    void (*registerInterfaceByHalves)(uint64_t high, uint64_t low, void* interface);
};

PluginInterfaceRegistry& GetPluginInterfaceTable();

/// Registers an interface of the engine's own whenever the engine starts. Stands beside the table:
///
///     const PluginInterfaceRegistration s_Registration({0x9E7507FA5B444D5D, 0x92FB979515EA83FC}, &s_LogInterface);
class PluginInterfaceRegistration
{
public:
    PluginInterfaceRegistration(const InterfaceGUID& guid, void* interface)
        : m_GUID(guid), m_Interface(interface), m_Record(&Register, nullptr, kOrder, this)
    {
    }

private:
    static constexpr int32_t kOrder = -9; // before the modules, which look them up
    static void Register(void* self);

    InterfaceGUID m_GUID;
    void* m_Interface;
    InitializeCleanupRecord m_Record;
};
