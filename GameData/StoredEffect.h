#pragma once

#include "GameData/VisualEffects.h"

namespace GameData
{

/// An effect put together piece by piece, as the graph's compiler stores it. Events have a count and a position.
///
///     StoredEffect effect;
///     const int sparks = effect.AddRecords();
///     Field& spawner = effect.AddSystem(kVFXSystemSpawner, "Sparks");
///     StoredEffect::Map(spawner["buffers"], "spawner_output", sparks);
///     StoredEffect::Map(effect.AddTask(spawner, kVFXTaskConstantRate)["values"], "Rate", effect.AddFloat(20));
struct StoredEffect
{
    // Types of values. The engine has more.
    static constexpr uint32_t kFloat = 1, kFloat2 = 2, kFloat3 = 3, kInt = 5, kMatrix = 13, kBool = 18;

    StoredEffect()
    {
        constexpr int kStepEachFrame = 1;
        infos["m_UpdateMode"] = kStepEachFrame;
        infos["m_CullingFlags"] = 0; // nobody has to see it
        AddRecords();
    }
    StoredEffect(const StoredEffect& other)
        : stored(other.stored)
        , recordCount(other.recordCount)
        , expressionCount(other.expressionCount)
        , wordCount(other.wordCount)
    {
    }

    /// A buffer of the CPU: a record for each effect.
    int AddRecords()
    {
        Field& buffer = infos["m_CPUBuffers"].Append();
        buffer["capacity"] = 1;
        buffer["stride"] = 4;
        AddAttribute(buffer, "spawnCount", kFloat, 0);
        AddAttribute(buffer, "position", kFloat3, 1);
        buffer["initialData"]["data"] = std::vector<uint32_t>{0x3F800000, 0, 0, 0}; // one
        return recordCount++;
    }
    static void AddAttribute(Field& buffer, const char* name, uint32_t type, int word)
    {
        Field& attribute = buffer["layout"].Append();
        attribute["name"] = name;
        attribute["type"] = int(type);
        attribute["offset"]["element"] = word;
    }

    // Values: they return the expression.

    int AddExpression(uint32_t type)
    {
        constexpr int kExternalValue = 1;
        Field& expression = infos["m_Expressions"]["m_Expressions"].Append();
        expression["op"] = kExternalValue;
        expression["valueIndex"] = wordCount;
        expression["data[3]"] = int(type);
        wordCount += type == kMatrix ? 16 : type <= 4 ? int(type) : 1;
        return expressionCount++;
    }
    int AddFloat(float value) { return Add(kFloat, "m_Float", value); }
    int AddInt(int value) { return Add(kInt, "m_Int", value); }
    int AddBool(bool value) { return Add(kBool, "m_Bool", value); }
    int AddVector(const std::array<float, 3>& value) { return Add(kFloat3, "m_Vector3f", value); }
    int AddRange(float from, float to)
    {
        const int expression = AddExpression(kFloat2);
        Field& value = infos["m_PropertySheet"]["m_Vector2f"]["m_Array"].Append();
        value["m_ExpressionIndex"] = expression;
        value["m_Value"]["x"] = from;
        value["m_Value"]["y"] = to;
        return expression;
    }
    template <class T>
    int Add(uint32_t type, const char* list, T value)
    {
        const int expression = AddExpression(type);
        Field& stored = infos["m_PropertySheet"][list]["m_Array"].Append();
        stored["m_ExpressionIndex"] = expression;
        stored["m_Value"] = value;
        return expression;
    }

    Field& AddSystem(uint32_t type, const char* name)
    {
        Field& system = stored["m_Systems"].Append();
        system["type"] = int(type);
        system["name"] = name;
        return system;
    }
    static Field& AddTask(Field& system, uint32_t type)
    {
        Field& task = system["tasks"].Append();
        task["type"] = int(type);
        return task;
    }
    static void Map(Field& mappings, const char* name, int index)
    {
        Field& mapping = mappings.Append();
        mapping["nameId"] = name;
        mapping["index"] = index;
    }
    /// `list`: what the event does with the system.
    void AddEvent(const char* name, const char* list, uint32_t system)
    {
        Field& event = infos["m_Events"].Append();
        event["name"] = name;
        event[list] = std::vector<uint32_t>{system};
    }

    StoredObject stored = VisualEffectAsset("Lanterns");
    Field& infos = stored["m_Infos"];
    int recordCount = 0;
    int expressionCount = 0;
    int wordCount = 0;
};

/// Particles that a spawner makes, at most 64 in each effect.
struct ParticleEffect : StoredEffect
{
    explicit ParticleEffect(float rate)
    {
        AddEvent("OnPlay", "playSystems", 0);
        AddEvent("OnMore", "initSystems", 1);
        AddParticles(rate, "Particles");
    }
    /// Adds further particles, with a spawner of their own. What is added from then on belongs to them.
    void AddParticles(float rate, const char* name)
    {
        constexpr uint32_t kSpawner = 0, kParticles = 1, kConstantRate = 0x10000000;
        const int spawned = AddRecords();
        spawners.push_back(uint32_t(stored["m_Systems"].Size()));
        Field& spawner = AddSystem(kSpawner, (std::string(name) + " spawner").c_str());
        Map(spawner["buffers"], "spawner_output", spawned);
        Map(AddTask(spawner, kConstantRate)["values"], "Rate", AddFloat(rate));
        infos["m_Events"][0]["playSystems"] = spawners;

        particles.push_back(spawners.back() + 1);
        Field& system = AddSystem(kParticles, name);
        system["capacity"] = 64;
        Map(system["buffers"], "spawner_input", spawned);
        infos["m_Events"][1]["initSystems"] = particles;
        buffers.clear();
    }
    Field& GetParticles() { return stored["m_Systems"][particles.back()]; }

    /// The box that the particles stay in. Cameras that do not see it leave them out.
    void SetBounds(const std::array<float, 3>& center, const std::array<float, 3>& size)
    {
        Map(GetParticles()["values"], "bounds_center", AddVector(center));
        Map(GetParticles()["values"], "bounds_size", AddVector(size));
    }

    int AddBuffer(const char* name, int wordCount, int stride = 4)
    {
        Field& buffer = infos["m_Buffers"].Append();
        buffer["size"] = wordCount * 4 / stride;
        buffer["stride"] = stride;
        Map(GetParticles()["buffers"], name, bufferCount);
        buffers.emplace_back(name);
        return bufferCount++;
    }
    /// The task sees all buffers.
    Field& AddDeviceTask(uint32_t type, const ObjectRef& processor)
    {
        Field& task = AddTask(GetParticles(), type);
        task["processor"] = processor;
        for (size_t i = 0; i < buffers.size(); ++i)
            Map(task["buffers"], buffers[i].c_str(), bufferCount - int(buffers.size() - i));
        return task;
    }

    /// Lights that grow with each update: four numbers for each in "attributeBuffer". Their shaders say where they are.
    void AddLanterns(const ObjectRef& initialize, const ObjectRef& update, const ObjectRef& material)
    {
        constexpr uint32_t kInitialize = 0x20000000, kUpdate = 0x30000000, kQuadOutput = 0x40000002;
        constexpr int kReadsEventAttributes = 128;
        AddBuffer("attributeBuffer", 256);
        for (const char* name : {"instancingActiveIndirect", "instancingIndirect", "instancingPrefixSum",
                                 "batchedInitParams", "eventCountPrefixSum", "spawnCountPrefixSum"})
            AddBuffer(name, 4);
        AddBuffer("sourceAttributeBuffer", 4);
        Field& attribute = infos["m_Buffers"][size_t(bufferCount) - 1]["layout"].Append();
        attribute["name"] = "position";
        attribute["type"] = int(kFloat3);
        attribute["offset"]["structure"] = 4;
        GetParticles()["flags"] = kReadsEventAttributes;

        AddDeviceTask(kInitialize, initialize);
        Field& updateTask = AddDeviceTask(kUpdate, update);
        const int growth = AddFloat(1.0F / 64);
        Map(updateTask["values"], "growth", growth);
        Map(infos["m_ExposedExpressions"], "Growth", growth);
        GetParticles()["instanceSplitDescs"].Append()["values"] = std::vector<uint32_t>{uint32_t(growth)};
        AddDeviceTask(kQuadOutput, material);
    }

    std::vector<uint32_t> spawners, particles; // indices among the systems
    std::vector<std::string> buffers;          // the buffers of the last particle system
    int bufferCount = 0;                       // how many buffers all systems have
};

} // namespace GameData
