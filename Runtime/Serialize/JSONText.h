#pragma once

#include "Runtime/Serialize/JSONRead.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <functional>

// These are for those who hold JSON as text, or do not know its names. Few do, so that they lie beside the two
// families, and not in them.

/// Text that is JSON already. It becomes part of a JSONWrite as it stands. It must be compact and valid, as MinifyJSON
/// makes it.
///
///     const JSONText json{parameters};
///     transfer.Transfer(json, "custom_params");
struct JSONText
{
    static const char* GetTypeString() { return ""; }
    void Transfer(JSONWrite& transfer);

    core::string_ref text;
};
template <>
void JSONWrite::TransferBasicData(const JSONText& json);
inline void JSONText::Transfer(JSONWrite& transfer)
{
    transfer.TransferBasicData(*this);
}

/// The members of an object, besides those that the open field has or will have:
///
///     transfer.TransferBasicData(JSONMembers{parameters});
struct JSONMembers
{
    core::string_ref object;
};
template <>
void JSONWrite::TransferBasicData(const JSONMembers& members);

/// Returns false when the text is no JSON. Otherwise `compact` is the same without white space.
bool MinifyJSON(core::string_ref text, core::string& compact);

/// Visits the members of the present object in their order, also those whose name comes again. During the visit, the
/// member is the reader's present value:
///
///     JSONMemberVisitor visitor([&](core::string_ref name) { transfer.TransferBasicData(numbers[name]); });
///     transfer.TransferBasicData(visitor);
using JSONMemberVisitor = std::function<void(core::string_ref name)>;
template <>
void JSONRead::TransferBasicData(JSONMemberVisitor& visitor);
