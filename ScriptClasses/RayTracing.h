#pragma once

#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Shaders.h"

namespace QuarnEngine
{

struct RayTracingInstanceMaterialCRC
{
    int32_t instanceID = 0;
    int32_t crc = 0;
};

/// What rays can meet. Where the device can't trace any, it stays empty.
///
///     auto* structure = New<RayTracingAccelerationStructure>();
///     structure->AddInstance(renderer);
///     structure->Build();
///     shader->SetAccelerationStructure(scene, structure);
#define CALL "QuarnEngine.Experimental.Rendering.RayTracingAccelerationStructure::"
struct RayTracingAccelerationStructure : System::Object
{
    RayTracingAccelerationStructure()
    {
        const int32_t settings[3] = {};
        m_Structure = CallEngine<CALL "Create_Injected", void*>(settings);
    }
    void Release() { CallEngine<CALL "Destroy">(this); }

    void AddInstance(Renderer* renderer)
    {
        Array<bool>* const all = nullptr;
        CallEngine<CALL "AddInstance">(this, renderer, all, all, true, false, 0xFFU, 0xFFFFFFFFU);
    }
    uint32_t GetInstanceCount() { return CallEngine<CALL "GetInstanceCount", uint32_t>(this); }
    void Build()
    {
        const Vector3 origin;
        CallEngine<CALL "Build_Injected">(this, origin);
    }

    struct CullingResults
    {
        Array<RayTracingInstanceMaterialCRC>* materialsCRC = nullptr;
        bool transformsChanged = true;
    };
    CullingResults CullInstances()
    {
        const uint8_t config[164] = {};
        CullingResults results;
        CallEngine<CALL "CullInstances_Injected">(this, config, &results);
        return results;
    }

private:
    void* m_Structure = nullptr; // belongs to the player
};
#undef CALL

#define CALL "QuarnEngine.Experimental.Rendering.RayTracingShader::"
struct RayTracingShader : Object
{
    RayTracingShader() {}

    float GetMaxRecursionDepth() { return CallEngine<CALL "get_maxRecursionDepth", float>(this); }
    void SetFloat(int32_t property, float value) { CallEngine<CALL "SetFloat">(this, property, value); }
    void SetTexture(int32_t property, Texture* texture) { CallEngine<CALL "SetTexture">(this, property, texture); }
    void SetAccelerationStructure(int32_t property, RayTracingAccelerationStructure* structure)
    {
        CallEngine<CALL "SetAccelerationStructure">(this, property, structure);
    }
    /// Sends a ray for each pixel of a picture, or of a stack of them.
    void Dispatch(std::string_view rayGenerationShader, int32_t width, int32_t height, int32_t depth)
    {
        Object* const camera = nullptr;
        CallEngine<CALL "Dispatch">(this, rayGenerationShader, width, height, depth, camera);
    }
};
#undef CALL

} // namespace QuarnEngine
