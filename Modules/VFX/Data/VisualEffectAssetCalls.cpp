/*
 * Lets scripts ask an asset for its exposed properties, events and systems.
 * `BindVisualEffectAssetCalls` ties the names of script methods to the functions here, and has to
 * run before scripts call them. Questions about exposed properties go from the property to its
 * expression, and from there to a value type, which becomes a script class or a texture dimension.
 * Questions for names share `FillNames` and differ only in the filter. The asset itself is only
 * read.
 */
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VFXCalls.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <algorithm>

// Adjacent string literals are joined, so `ASSET "GetEvents"` is one full method name.
#define ASSET "QuarnEngine.VFX.VisualEffectAsset::"

namespace
{
/// The description that scripts get of a value that they may set.
struct ScriptingExposedProperty
{
    // Elements of a script array are written through this struct, so the order and types of its
    // fields must match the struct in the scripts.
    ScriptingStringPtr name;
    ScriptingObjectPtr type; ///< null for kinds of values that scripts have no class for
};

ScriptingClassPtr GetClassOfValue(uint32_t type)
{
    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    const CoreScriptingClasses& core = GetCoreScriptingClasses();
    switch (type)
    {
    case kVFXValueFloat:
        return common.single;
    case kVFXValueFloat2:
        return core.Vector2;
    case kVFXValueFloat3:
        return core.Vector3;
    case kVFXValueFloat4:
        return core.Vector4;
    case kVFXValueInt32:
        return common.int32;
    case kVFXValueUint32:
        return common.uint32;
    case kVFXValueTexture2D:
    case kVFXValueTexture2DArray:
    case kVFXValueTexture3D:
    case kVFXValueTextureCube:
    case kVFXValueTextureCubeArray:
        // Scripts see the base class for all five kinds. `GetTextureDimension` tells them which
        // one is meant.
        return core.Texture;
    case kVFXValueMatrix4x4:
        return core.Matrix4x4;
    case kVFXValueCurve:
        return core.AnimationCurve;
    case kVFXValueColorGradient:
        return core.Gradient;
    case kVFXValueMesh:
        return core.Mesh;
    case kVFXValueBoolean:
        return common.boolean;
    case kVFXValueGraphicsBuffer:
        return core.GraphicsBuffer;
    case kVFXValueSkinnedMeshRenderer:
        return core.SkinnedMeshRenderer;
    default:
        // kVFXValueCameraBuffer ends up here too, although it is a texture type.
        return nullptr;
    }
}

uint32_t GetValueType(const VisualEffectAsset& asset, const VFXMapping& property)
{
    // The property's index must lie within the asset's expressions.
    return GetExpressionValueType(asset.GetExpressions().expressions[size_t(property.index)]);
}

void GetExposedProperties(VisualEffectAsset& self,
                          ListResults<ScriptingExposedProperty, "exposedProperties"> exposedProperties)
{
    const dynamic_array<VFXMapping>& properties = self.GetInfo().exposedExpressions;
    // The list gets one element for each property, in the asset's order.
    const ScriptingArrayPtr items = ResizeScriptingList(exposedProperties.list, uint32_t(properties.size()));
    for (size_t i = 0; i < properties.size(); ++i)
    {
        ScriptingExposedProperty& property = GetScriptingArrayElements<ScriptingExposedProperty>(items)[i];
        const ScriptingClassPtr valueClass = GetClassOfValue(GetValueType(self, properties[i]));
        // The references land in an array that belongs to the scripting runtime, so they are
        // stored through a helper instead of a plain assignment.
        StoreScriptingReference(&property.name, scripting_string_new(properties[i].name.GetName()));
        StoreScriptingReference(&property.type, valueClass ? scripting_class_get_object(valueClass) : nullptr);
    }
}

int32_t GetTextureDimension(VisualEffectAsset& self, FastPropertyName name)
{
    const dynamic_array<VFXMapping>& properties = self.GetInfo().exposedExpressions;
    const auto* const found = std::ranges::find(properties, name, &VFXMapping::name);
    // -1 stands both for an unknown name and for a property that is no texture of a single
    // dimension. A kVFXValueTexture3D gives 3, a float gives -1.
    return found != properties.end() ? GetVFXTextureDimension(GetValueType(self, *found)) : -1;
}

using Names = ListResults<core::string, "names">;

template <class Described, class IsWanted>
void FillNames(const dynamic_array<Described>& descriptions, Names names, IsWanted isWanted)
{
    // Names are gathered in temporary memory and handed over in one go. If none is wanted, the
    // script's list is still filled, with an empty array.
    dynamic_array<core::string> found(kMemTempAlloc);
    for (const Described& description : descriptions)
        if (isWanted(description))
            found.emplace_back(description.name.GetName());
    names.Fill(found);
}
// The type is a template parameter, so each type makes a function of its own that can be bound
// without a lambda.
template <VFXSystemType kType>
void GetSystemNamesOfType(VisualEffectAsset& self, Names names)
{
    FillNames(self.GetSystems(), names, [](const VFXSystemDesc& system) { return system.type == kType; });
}
} // namespace

void BindVisualEffectAssetCalls()
{
    BindInternalCall<&GetTextureDimension>(ASSET "GetTextureDimension");
    BindInternalCall<&GetExposedProperties>(ASSET "GetExposedProperties");
    BindInternalCall(ASSET "GetEvents", [](VisualEffectAsset& self, Names names)
                     { FillNames(self.GetEvents(), names, [](const VFXEventDesc&) { return true; }); });
    BindInternalCall(ASSET "HasSystem",
                     [](VisualEffectAsset& self, FastPropertyName name)
                     {
                         const dynamic_array<VFXSystemDesc>& systems = self.GetSystems();
                         return std::ranges::find(systems, name, &VFXSystemDesc::name) != systems.end();
                     });
    // Systems of all types count here, while the calls below pick one type each. A spawner and a
    // particle system give two names here, and one from `GetSpawnSystemNames`.
    BindInternalCall(ASSET "GetSystemNames", [](VisualEffectAsset& self, Names names)
                     { FillNames(self.GetSystems(), names, [](const VFXSystemDesc&) { return true; }); });
    BindInternalCall<&GetSystemNamesOfType<kVFXSystemParticle>>(ASSET "GetParticleSystemNames");
    BindInternalCall<&GetSystemNamesOfType<kVFXSystemSpawner>>(ASSET "GetSpawnSystemNames");
    // These are names of systems of the output event type, not the events that `GetEvents` lists.
    BindInternalCall<&GetSystemNamesOfType<kVFXSystemOutputEvent>>(ASSET "GetOutputEventNames");
}
