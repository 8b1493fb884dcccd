/*
 * Pairs a group name with an item name and serializes the two as strings, group first, under their
 * own field names.
 */
#pragma once

#include "Runtime/Core/String.h"

/// Names one stack of virtual textures.
struct BuildTextureStackReference
{
    core::string groupName;
    core::string itemName;

    static const char* GetTypeString() { return "BuildTextureStackReference"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(groupName, "groupName");
        transfer.Transfer(itemName, "itemName");
    }
};
