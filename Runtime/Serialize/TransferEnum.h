#pragma once

#include <cstdint>
#include <type_traits>

/// For fields that are stored as their number:
///
///     TransferEnum(transfer, m_FilterMode, "m_FilterMode");
///
/// Readers must expect numbers that have no name.
template <class TransferFunction, class Enum>
void TransferEnum(TransferFunction& transfer, Enum& value, const char* name, uint32_t metaFlags = 0)
{
    auto number = std::underlying_type_t<Enum>(value);
    transfer.Transfer(number, name, metaFlags);
    value = Enum(number);
}
