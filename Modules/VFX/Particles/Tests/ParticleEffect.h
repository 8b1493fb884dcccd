#pragma once

#include "Modules/VFX/Tests/StoredEffect.h"
#include "Runtime/BaseClasses/Object.h"

/// Particles that a spawner makes, at most 64 in each effect.
struct ParticleEffect : StoredEffect
{
    explicit ParticleEffect(float rate)
    {
        const int spawned = AddRecords();
        GameData::Field& spawner = AddSystem(kVFXSystemSpawner, "Spawner");
        Map(spawner["buffers"], "spawner_output", spawned);
        Map(AddTask(spawner, kVFXTaskConstantRate)["values"], "Rate", AddFloat(rate));
        AddEvent("OnPlay", "playSystems", 0);
        AddEvent("OnMore", "initSystems", 1);

        AddSystem(kVFXSystemParticle, "Particles");
        GameData::Field& system = GetParticles();
        system["capacity"] = 64;
        Map(system["buffers"], "spawner_input", spawned);
    }
    GameData::Field& GetParticles() { return stored["m_Systems"][1]; }

    int AddBuffer(const char* name, int wordCount, int stride = 4)
    {
        GameData::Field& buffer = infos["m_Buffers"].Append();
        buffer["size"] = wordCount * 4 / stride;
        buffer["stride"] = stride;
        Map(GetParticles()["buffers"], name, bufferCount);
        buffers.emplace_back(name);
        return bufferCount++;
    }
    /// The task sees all buffers.
    GameData::Field& AddDeviceTask(uint32_t type, const GameData::ObjectRef& processor)
    {
        GameData::Field& task = AddTask(GetParticles(), type);
        task["processor"] = processor;
        for (int i = 0; i < bufferCount; ++i)
            Map(task["buffers"], buffers[size_t(i)].c_str(), i);
        return task;
    }

    GameData::Field& AddDeviceTask(uint32_t type, const Object& processor)
    {
        return AddDeviceTask(type, Refer(processor));
    }
    /// To an object that isn't stored.
    static GameData::ObjectRef Refer(const Object& object) { return {object.GetInstanceID(), 0}; }

    /// Lights in rows of eight, which grow brighter with each update. For the shaders beside this file.
    void AddLanterns(const GameData::ObjectRef& initialize, const GameData::ObjectRef& update,
                     const GameData::ObjectRef& material)
    {
        AddBuffer("attributeBuffer", 256);
        for (const char* name : {"instancingActiveIndirect", "instancingIndirect", "instancingPrefixSum",
                                 "batchedInitParams", "eventCountPrefixSum", "spawnCountPrefixSum"})
            AddBuffer(name, 4);
        AddBuffer("sourceAttributeBuffer", 4);
        GameData::Field& attribute = infos["m_Buffers"][7]["layout"].Append();
        attribute["name"] = "position";
        attribute["type"] = int(kVFXValueFloat3);
        attribute["offset"]["structure"] = 4;
        GetParticles()["flags"] = int(kVFXReadsEventAttributes);

        AddDeviceTask(kVFXTaskInitialize, initialize);
        GameData::Field& updateTask = AddDeviceTask(kVFXTaskUpdate, update);
        const int growth = AddFloat(1.0F / 64);
        Map(updateTask["values"], "growth", growth);
        Map(infos["m_ExposedExpressions"], "Growth", growth);
        GetParticles()["instanceSplitDescs"].Append()["values"] = std::vector<uint32_t>{uint32_t(growth)};
        AddDeviceTask(kVFXTaskQuadOutput, material);
    }

    std::vector<std::string> buffers;
    int bufferCount = 0;
};
