/*
 * Builds, copies and frees the values a material is drawn with; the object owns its property sheet
 * and gives its constant buffer back when it goes.
 */
#include "Runtime/Shaders/SharedMaterialData.h"

#include "Runtime/Graphics/RenderBufferManager.h"

SharedMaterialData::SharedMaterialData(MemLabelId label)
    : SharedObject(label), keywords(label), properties(NewWithLabel<ShaderPropertySheet>(label, label))
{
}

// The batch fields keep their defaults: with a null constantBuffer of its own the copy can't
// release the source's buffer a second time, and needsBatchUpdate starts as true.
SharedMaterialData::SharedMaterialData(const SharedMaterialData& source)
    : SharedObject(kMemMaterial)
    , shader(source.shader)
    , keywords(source.keywords)
    , properties(NewWithLabel<ShaderPropertySheet>(kMemMaterial, kMemMaterial))
    , layoutHash(source.layoutHash)
    , perMaterialLayoutHash(source.perMaterialLayoutHash)
    , stateKey(source.stateKey)
    , keywordHash(source.keywordHash)
    , isBuilt(source.isBuilt)
    , usesInstancing(source.usesInstancing)
    , needsUpdate(source.needsUpdate)
    , hasLostTextures(source.hasLostTextures)
    , ownerInstanceID(source.ownerInstanceID)
    , disabledPassTags(source.disabledPassTags)
    , overrideTags(source.overrideTags)
{
    // The sheet is a new one and only its contents are copied: a shared sheet would show each
    // change in both.
    properties->CopyPropertiesFrom(*source.properties);
    textureStacks.CopyFrom(source.textureStacks, *this);
}

SharedMaterialData::~SharedMaterialData()
{
    RenderBufferManager::ReleaseGraphicsBufferDeferred(constantBuffer);
    properties->Release();
}

bool SharedMaterialData::IsPassEnabled(int32_t lightModeTag) const
{
    return !contains(disabledPassTags, lightModeTag);
}
