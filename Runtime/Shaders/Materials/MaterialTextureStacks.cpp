/*
 * Loads the texture stacks that a material has stored and writes their bindings into its property
 * sheet. SetStored replaces the stored references and drops handles that no longer fit them;
 * Update later creates the missing handles and binds them, and until then Find returns null.
 * m_Stored, m_Stacks and the shader's own list are matched by index alone, so all three must keep
 * one order. Handles are counted by the virtual texturing module: CopyFrom adds a count for those
 * it shares, and Release gives the counts back.
 */
#include "Runtime/Shaders/Materials/MaterialTextureStacks.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

void MaterialTextureStacks::SetStored(const SharedMaterialData& data,
                                      const dynamic_array<BuildTextureStackReference>& stacks)
{
    // The lengths are compared too, so a stack added or removed at the end also counts as a
    // change.
    const bool isSame = std::equal(m_Stored.begin(), m_Stored.end(), stacks.begin(), stacks.end(),
                                   [](const BuildTextureStackReference& a, const BuildTextureStackReference& b)
                                   { return a.groupName == b.groupName && a.itemName == b.itemName; });
    if (!isSame)
    {
        m_Stored = stacks;
        Release();
    }
    // Set even when the references are the same: the handles are kept then, and the next Update
    // just binds them to the new properties.
    m_NeedsUpdate = data.shader && !data.shader->GetTextureStacks().GetStacks().empty();
}

void MaterialTextureStacks::Bind(SharedMaterialData& data, const TextureStackReference* stack, size_t index)
{
    if (!stack || !data.shader) // it was unloaded: all is bound when it is back
        return;
    TextureStackBindingParams params;
    const dynamic_array<TextureStackInfo>& infos = data.shader->GetTextureStacks().GetStacks();
    // A material may have stored more stacks than its shader declares, as Update merely logs that.
    // With 3 stored and 2 declared, index 2 is loaded but bound to nothing.
    if (GetVirtualTexturingModuleInterface()->GetShaderParametersOfReference(stack, params) && index < infos.size())
        infos[index].BindToSheet(*data.properties, params);
    data.needsUpdate = true;
}

void MaterialTextureStacks::Update(SharedMaterialData& data, const char* materialName)
{
    const size_t expected = data.shader->GetTextureStacks().GetStacks().size();
    if (m_Stored.size() != expected)
        LogError("Shader '%s' expected %i stacks but serialized material '%s' has %i stacks", data.shader->GetName(),
                 int(expected), materialName, int(m_Stored.size()));
    // New places start out null and handles from an earlier update stay, so creation below is
    // tried just for places that are still null.
    m_Stacks.resize(m_Stored.size(), nullptr);
    for (size_t i = 0; i < m_Stored.size(); ++i)
    {
        const BuildTextureStackReference& stored = m_Stored[i];
        if (stored.groupName == "<invalid>")
        {
            LogError("[Material '%s'] Texture stack '%s' cannot be found", materialName, stored.itemName.c_str());
            // The place stays null rather than being removed, so that later stacks keep the index
            // that the shader knows them by.
            continue;
        }
        if (!m_Stacks[i])
            m_Stacks[i] = GetVirtualTexturingModuleInterface()->CreateTextureStackReference(stored);
        if (!m_Stacks[i])
            LogError("Could not load the baked VT stack %s,%s", stored.groupName.c_str(), stored.itemName.c_str());
        Bind(data, m_Stacks[i], i);
    }
    m_NeedsUpdate = false;
}

void MaterialTextureStacks::CopyFrom(const MaterialTextureStacks& source, SharedMaterialData& data)
{
    m_Stored = source.m_Stored;
    m_NeedsUpdate = source.m_NeedsUpdate;
    // If the source was still waiting for its update, the flag copied above makes the copy load
    // handles of its own.
    if (source.m_Stacks.empty() || !IsVirtualTexturingEnabled())
        return;
    m_Stacks = source.m_Stacks;
    for (size_t i = 0; i < m_Stacks.size(); ++i)
    {
        // Both materials now hold the same pointer and both will release it, so the copy needs its
        // own count.
        if (m_Stacks[i])
            GetVirtualTexturingModuleInterface()->IncRefTextureStackHandle(*m_Stacks[i]);
        Bind(data, m_Stacks[i], i);
    }
}

void MaterialTextureStacks::Release()
{
    if (VirtualTexturingModuleInterface* const module = GetVirtualTexturingModuleInterface())
        for (TextureStackReference* const stack : m_Stacks)
            module->DecRefTextureStackHandle(stack);
    m_Stacks.clear();
}

TextureStackReference* MaterialTextureStacks::Find(const SharedMaterialData& data, FastPropertyName name) const
{
    if (!data.shader || !data.isBuilt || m_NeedsUpdate)
        return nullptr;
    const dynamic_array<TextureStackInfo>& infos = data.shader->GetTextureStacks().GetStacks();
    // Bounded by both lists, because their lengths may differ.
    for (size_t i = 0; i < infos.size() && i < m_Stacks.size(); ++i)
        if (infos[i].name == name)
            return m_Stacks[i];
    return nullptr;
}
