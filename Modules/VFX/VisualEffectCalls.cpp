#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Spawners/VFXSpawnerState.h"
#include "Modules/VFX/VFXCalls.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#define EFFECT "QuarnEngine.VFX.VisualEffect::"

namespace
{
using Row = VFXExposedValues::Row;

template <VFXValueType kType>
bool Has(VisualEffect& self, FastPropertyName name)
{
    return self.GetExposedValues().Find(name, kType);
}
bool HasTexture(VisualEffect& self, FastPropertyName name)
{
    const uint32_t index = self.GetExposedValues().FindIndex(name);
    return index != kVFXNoIndex && IsTextureValueType(self.GetExposedValues().rows[index].type);
}

/// Finds a value. Returns null, with an error in the log, when there is no such value. A camera's buffer stands for all
/// textures.
const Row* FindRow(const VisualEffect& self, FastPropertyName name, VFXValueType type)
{
    const VFXExposedValues& values = self.GetExposedValues();
    const uint32_t index = values.FindIndex(name);
    if (index == kVFXNoIndex)
    {
        LogErrorObject(self.GetInstanceID(), "Value of name '%s' was not found", name.GetName());
        return nullptr;
    }
    const Row& row = values.rows[index];
    if (row.type == type || (type == kVFXValueCameraBuffer && IsTextureValueType(row.type)))
        return &row;
    LogErrorObject(self.GetInstanceID(), "Value type for '%s' is incorrect", name.GetName());
    return nullptr;
}

template <class Write>
void Override(VisualEffect& self, const Row* row, Write write)
{
    if (!row)
        return;
    VFXExposedValues& values = self.GetExposedValues();
    values.rows[size_t(row - values.rows.data())].isOverridden = true;
    write(values.values, row->valueIndex);
    ReportObjectChanged(&self);
}

template <class T>
void Set(VisualEffect& self, FastPropertyName name, T value)
{
    Override(self, FindRow(self, name, kVFXValueTypeOf<std::remove_cvref_t<T>>),
             [&](VFXValueContainer& values, uint32_t index) { values.Set(index, value); });
}
template <class T>
T Get(VisualEffect& self, FastPropertyName name)
{
    const Row* const row = FindRow(self, name, kVFXValueTypeOf<T>);
    if (row)
        return self.GetExposedValues().values.Get<T>(row->valueIndex);
    if constexpr (std::is_same_v<T, Matrix4x4f>)
        return Matrix4x4f::identity;
    else
        return T();
}

void SetObject(VisualEffect& self, const Row* row, const Object* object)
{
    Override(self, row,
             [&](VFXValueContainer& values, uint32_t index) { values.SetObject(index, Object::PointerToID(object)); });
}
template <class T, VFXValueType kType>
T* GetObject(VisualEffect& self, FastPropertyName name)
{
    const Row* const row = FindRow(self, name, kType);
    return row ? static_cast<T*>(PPtr<T>(self.GetExposedValues().values.GetObjectInstanceID(row->valueIndex)))
               : nullptr;
}

void SetTexture(VisualEffect& self, FastPropertyName name, Required<Texture, "t"> texture)
{
    const Row* const row = FindRow(self, name, kVFXValueCameraBuffer);
    if (!row)
        return;
    const TextureDimension dimension = texture->GetDimension();
    const char* const given = GetTextureDimensionName(dimension);
    if (row->type == kVFXValueCameraBuffer)
    {
        if (dimension != kTexDim2D && dimension != kTexDim2DArray)
            return LogErrorObject(self.GetInstanceID(),
                                  "Error assigning %s texture to CameraBuffer property '%s': Dimensions must match",
                                  given, name.GetName());
    }
    else if (const int32_t wanted = GetVFXTextureDimension(row->type); dimension != wanted)
        return LogErrorObject(self.GetInstanceID(),
                              "Error assigning %s texture to %s texture property '%s': Dimensions must match", given,
                              GetTextureDimensionName(TextureDimension(wanted)), name.GetName());
    SetObject(self, row, &*texture);
}

/// Makes a new object each time, which keeps the buffer as the effect does.
ScriptingObjectPtr GetGraphicsBuffer(VisualEffect& self, FastPropertyName name)
{
    const Row* const row = FindRow(self, name, kVFXValueGraphicsBuffer);
    GraphicsBuffer* const buffer =
        row ? self.GetExposedValues().values.GetGraphicsBuffer(row->valueIndex).buffer.Get() : nullptr;
    if (!buffer)
        return nullptr;
    const ScriptingObjectPtr holder = scripting_object_new(GetCoreScriptingClasses().GraphicsBuffer);
    buffer->AddRef();
    GetScriptingObjectData<GraphicsBuffer*>(holder) = buffer;
    return holder;
}

void GetAnimationCurve(VisualEffect& self, FastPropertyName name, Required<AnimationCurve, "curve"> curve)
{
    const Row* const row = FindRow(self, name, kVFXValueCurve);
    const VFXValueContainer& values = self.GetExposedValues().values;
    if (const AnimationCurve* found = row ? values.GetAnimationCurve(row->valueIndex) : nullptr)
        *curve = *found;
}

void GetGradient(VisualEffect& self, FastPropertyName name, Required<Gradient, "gradient"> gradient)
{
    const Row* const row = FindRow(self, name, kVFXValueColorGradient);
    const VFXValueContainer& values = self.GetExposedValues().values;
    if (const Gradient* found = row ? values.GetGradient(row->valueIndex) : nullptr)
        *gradient = *found;
}

void SetGraphicsBuffer(VisualEffect& self, FastPropertyName name, Held<GraphicsBuffer> buffer)
{
    Override(self, FindRow(self, name, kVFXValueGraphicsBuffer),
             [&](VFXValueContainer& values, uint32_t index) { values.SetGraphicsBuffer(index, buffer); });
}

void BindValues()
{
// Structs are passed by their address, and the names tell it.
#define BIND_KIND(type, name, suffix, passed)                                                                          \
    BindInternalCall<&Has<kVFXValueTypeOf<type>>>(EFFECT "Has" name);                                                  \
    BindInternalCall<&Set<passed>>(EFFECT "Set" name suffix);                                                          \
    BindInternalCall<&Get<type>>(EFFECT "Get" name suffix)
    BIND_KIND(bool, "Bool", "", bool);
    BIND_KIND(int32_t, "Int", "", int32_t);
    BIND_KIND(uint32_t, "UInt", "", uint32_t);
    BIND_KIND(float, "Float", "", float);
    BIND_KIND(Vector2f, "Vector2", "_Injected", const Vector2f&);
    BIND_KIND(Vector3f, "Vector3", "_Injected", const Vector3f&);
    BIND_KIND(Vector4f, "Vector4", "_Injected", const Vector4f&);
    BIND_KIND(Matrix4x4f, "Matrix4x4", "_Injected", const Matrix4x4f&);
#undef BIND_KIND

    BindInternalCall<&Has<kVFXValueCurve>>(EFFECT "HasAnimationCurve");
    BindInternalCall(EFFECT "SetAnimationCurve",
                     [](VisualEffect& self, FastPropertyName name, Required<AnimationCurve, "c"> curve)
                     { Set<const AnimationCurve&>(self, name, curve); });
    BindInternalCall<&GetAnimationCurve>(EFFECT "Internal_GetAnimationCurve");
    BindInternalCall<&Has<kVFXValueColorGradient>>(EFFECT "HasGradient");
    BindInternalCall(EFFECT "SetGradient",
                     [](VisualEffect& self, FastPropertyName name, Required<Gradient, "g"> gradient)
                     { Set<const Gradient&>(self, name, gradient); });
    BindInternalCall<&GetGradient>(EFFECT "Internal_GetGradient");

    BindInternalCall<&HasTexture>(EFFECT "HasTexture");
    BindInternalCall<&SetTexture>(EFFECT "SetTexture");
    BindInternalCall<&GetObject<Texture, kVFXValueCameraBuffer>>(EFFECT "GetTexture");
    BindInternalCall<&VisualEffect::GetTextureDimension>(EFFECT "GetTextureDimension");
    BindInternalCall<&Has<kVFXValueMesh>>(EFFECT "HasMesh");
    BindInternalCall(EFFECT "SetMesh", [](VisualEffect& self, FastPropertyName name, Required<Mesh, "m"> mesh)
                     { SetObject(self, FindRow(self, name, kVFXValueMesh), &*mesh); });
    BindInternalCall<&GetObject<Mesh, kVFXValueMesh>>(EFFECT "GetMesh");
    BindInternalCall<&Has<kVFXValueSkinnedMeshRenderer>>(EFFECT "HasSkinnedMeshRenderer");
    BindInternalCall(EFFECT "SetSkinnedMeshRenderer",
                     [](VisualEffect& self, FastPropertyName name, SkinnedMeshRenderer* renderer)
                     { SetObject(self, FindRow(self, name, kVFXValueSkinnedMeshRenderer), renderer); });
    BindInternalCall<&GetObject<SkinnedMeshRenderer, kVFXValueSkinnedMeshRenderer>>(EFFECT "GetSkinnedMeshRenderer");

    BindInternalCall<&Has<kVFXValueGraphicsBuffer>>(EFFECT "HasGraphicsBuffer");
    BindInternalCall<&SetGraphicsBuffer>(EFFECT "SetGraphicsBuffer");
    BindInternalCall<&GetGraphicsBuffer>(EFFECT "GetGraphicsBuffer");
    BindInternalCall<&VisualEffect::ResetOverride>(EFFECT "ResetOverride");
}

void BindPlaying()
{
    constexpr const char* kClass = "QuarnEngine.VFX.VisualEffect";
    BindProperty<&VisualEffect::IsPaused, &VisualEffect::SetPaused>(kClass, "pause");
    BindProperty<&VisualEffect::GetPlayRate, &VisualEffect::SetPlayRate>(kClass, "playRate");
    BindProperty<&VisualEffect::GetStartSeed, &VisualEffect::SetStartSeed>(kClass, "startSeed");
    BindProperty<&VisualEffect::GetResetSeedOnPlay, &VisualEffect::SetResetSeedOnPlay>(kClass, "resetSeedOnPlay");
    BindProperty<[](VisualEffect& self) { return self.GetInitialEventName().index; },
                 &VisualEffect::SetInitialEventName>(kClass, "initialEventID");
    BindProperty<[](VisualEffect& self) { return self.GetInitialEventName().GetName(); },
                 [](VisualEffect& self, const char* name) { self.SetInitialEventName(FastPropertyName(name)); }>(
        kClass, "initialEventName");
    BindProperty<&VisualEffect::IsCulled>(kClass, "culled");
    BindProperty<&VisualEffect::GetVisualEffectAsset, &VisualEffect::SetVisualEffectAsset>(kClass, "visualEffectAsset");
    BindProperty<[](VisualEffect& self) { return float(self.GetTime()); }>(kClass, "time");
    BindProperty<&VisualEffect::GetAliveParticleCount>(kClass, "aliveParticleCount");
    BindInternalCall(EFFECT "SendEventFromScript",
                     [](VisualEffect& self, FastPropertyName name, Held<VFXEventAttribute> attribute)
                     { self.SendEvent(name, attribute); });
    BindInternalCall<&VisualEffect::Reinit>(EFFECT "Reinit");
    BindInternalCall<&VisualEffect::AdvanceOneFrame>(EFFECT "AdvanceOneFrame");
    BindInternalCall<&VisualEffect::RecreateData>(EFFECT "RecreateData");
    BindInternalCall(EFFECT "Simulate", [](VisualEffect& self, float stepDeltaTime, uint32_t stepCount)
                     { self.Simulate(stepCount, stepDeltaTime); });
}

void GetParticleSystemInfo(VisualEffect& self, FastPropertyName name, VFXParticleSystemInfo& info,
                           ScriptingExceptionPtr* exception)
{
    info.aliveCount = info.capacity = 0;
    info.isSleeping = false;
    self.GetParticleSystemInfo(name, info, exception);
}

void GetSpawnSystemInfo(VisualEffect& self, FastPropertyName name, VFXSpawnerState* state,
                        ScriptingExceptionPtr* exception)
{
    if (state)
        self.GetSpawnSystemInfo(name, *state, exception);
}

AABB GetComputedBounds(VisualEffect& self, FastPropertyName name)
{
    MinMaxAABB bounds;
    self.GetComputedBounds(name, bounds);
    return bounds.ToAABB();
}

void BindSystems()
{
    BindInternalCall<&GetParticleSystemInfo>(EFFECT "GetParticleSystemInfo_Injected");
    BindInternalCall<&GetSpawnSystemInfo>(EFFECT "GetSpawnSystemInfo");
    BindInternalCall<&VisualEffect::HasAnySystemAwake>(EFFECT "HasAnySystemAwake");
    BindInternalCall<&GetComputedBounds>(EFFECT "GetComputedBounds_Injected");
    BindInternalCall<&VisualEffect::GetCurrentBoundsPadding>(EFFECT "GetCurrentBoundsPadding_Injected");
}
} // namespace

void BindVisualEffectCalls()
{
    BindPlaying();
    BindValues();
    BindSystems();
}
