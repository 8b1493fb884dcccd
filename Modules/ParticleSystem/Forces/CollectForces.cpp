/*
 * Gathers what acts on a particle system into context.forceSources, which Update later reads.
 * Prepare appends wind zones first, then the active fields whose layer is in the mask, then those
 * of the list that the layers haven't already brought in; the filter can leave out either way of
 * choosing. Before a field is added, its vector texture is copied into its parameters if need be,
 * so that applying the forces needs only the pixels and not the texture.
 */
#include "Modules/ParticleSystem/Forces/ExternalForcesModule.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static bool IsOn(const ParticleSystemForceField* field)
{
    return field && field->GetGameObjectPtr() && field->GetGameObject().IsActive() && field->GetEnabled();
}

bool ExternalForcesModule::HasInLayers(const ParticleSystemForceField& field) const
{
    // The layer is cut to 0 to 31, since a shift by 32 or more is undefined. Layer 3 with a mask
    // of 8 gives 1. The game object is used untested, so callers go through IsOn first.
    return influenceFilter != Filter::kList && (influenceMask.m_Bits >> (field.GetGameObject().GetLayer() & 31) & 1);
}

bool ExternalForcesModule::IsAffectedBy(const ParticleSystemForceField* field) const
{
    if (!IsOn(field))
        return false;
    const auto isIt = [field](const PPtr<ParticleSystemForceField>& entry)
    { return entry.GetInstanceID() == field->GetInstanceID(); };
    return HasInLayers(*field) ||
           (influenceFilter != Filter::kLayerMask && std::any_of(influenceList.begin(), influenceList.end(), isIt));
}

/// Reads the texture when it is another one than before, or has changed.
static void UpdateVectorField(ParticleSystemForceField& field)
{
    const int32_t textureID = field.GetParameters().vectorField.GetInstanceID();
    const Texture3D* const texture = field.GetParameters().vectorField;
    const uint32_t updateCount = texture ? texture->GetUpdateCount() : 0;
    const auto& known = field.GetParameters().vectorFieldPixels;
    // An unreadable texture keeps the pixels that were read from it before, even when its count
    // has moved on.
    if (known.textureID == textureID && (known.updateCount == updateCount || (texture && !texture->GetIsReadable())))
        return;
    auto& pixels = field.ChangeParameters().vectorFieldPixels;
    pixels = {};
    // Noted before the read, so a failed read isn't tried again in each update, but only once the
    // texture or its count changes.
    pixels.textureID = textureID;
    pixels.updateCount = updateCount;
    if (!texture)
        return;
    pixels.width = uint32_t(texture->GetDataWidth());
    pixels.height = uint32_t(texture->GetDataHeight());
    pixels.depth = uint32_t(texture->GetSliceCount());
    // Widened before multiplying, so that large textures don't overflow 32 bits.
    pixels.colors.resize(size_t(pixels.width) * pixels.height * pixels.depth);
    // Empty colors make FieldKernel::Apply leave out the vector field, while the field's other
    // forces still work.
    if (texture->GetPixels(pixels.colors.data(), pixels.colors.size(), 0) != kTextureAccessOK)
        pixels.colors.clear();
}

static void AddWindZones(uint32_t layers, ParticleSystemUpdateContext& context)
{
    const WindModuleInterface* const wind = GetWindModuleInterface();
    if (!wind)
        return;
    const double time = GetTimeManager().GetTimeSinceLevelLoad();
    for (const WindZoneInterface& zone : wind->GetActiveZones())
        if (zone.IsActive() && (zone.GetLayerMask() & layers))
        {
            const WindZoneSettings& settings = zone.GetSettings();
            context.forceSources.push_back({.localToWorld = zone.GetLocalToWorldMatrix(),
                                            .parameters = {},
                                            .windMode = settings.mode,
                                            .windStrength = settings.main * settings.GetPulse(time),
                                            .windRadius = settings.radius});
        }
}

void ExternalForcesModule::Prepare(ParticleSystemUpdateContext& context)
{
    if (influenceFilter != Filter::kList)
        AddWindZones(influenceMask.m_Bits, context);
    const auto add = [&context](ParticleSystemForceField& field)
    {
        // Must come before ShareParameters, so that the source gets the parameters with the new
        // pixels.
        UpdateVectorField(field);
        const Transform& transform = field.GetTransform();
        Matrix4x4f localToWorld = transform.GetLocalToWorldMatrix();
        RestoreDepthBelowParents(localToWorld, transform.GetRotation());
        context.forceSources.push_back(
            {localToWorld, SharedObjectRef<const ParticleSystemForceFieldParameters>(field.ShareParameters().Get())});
    };
    for (ParticleSystemForceField* field : ParticleSystemForceFieldManager::Get().GetFields())
        if (IsOn(field) && HasInLayers(*field))
            add(*field);
    if (influenceFilter == Filter::kLayerMask)
        return;
    dynamic_array<ParticleSystemForceField*> added(kMemTempAlloc); // each counts once
    for (const PPtr<ParticleSystemForceField>& entry : influenceList)
    {
        ParticleSystemForceField* const field = entry;
        // Fields in the layers were added by the loop above, and adding them again would double
        // their force. With kList, HasInLayers is false for all of them, so the list alone
        // decides.
        if (!IsOn(field) || HasInLayers(*field) || contains(added, field))
            continue;
        added.push_back(field);
        add(*field);
    }
}
