#pragma once

#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Tests/Support/GameData/VisualEffects.h"

/// An effect put together piece by piece, as the graph's compiler stores it. Events have a count and a position.
///
///     StoredEffect effect;
///     const int sparks = effect.AddRecords();
///     GameData::Field& spawner = effect.AddSystem(kVFXSystemSpawner, "Sparks");
///     StoredEffect::Map(spawner["buffers"], "spawner_output", sparks);
///     StoredEffect::Map(effect.AddTask(spawner, kVFXTaskConstantRate)["values"], "Rate", effect.AddFloat(20));
struct StoredEffect
{
    StoredEffect()
    {
        infos["m_UpdateMode"] = int(kVFXDeltaTime);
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
        GameData::Field& buffer = infos["m_CPUBuffers"].Append();
        buffer["capacity"] = 1;
        buffer["stride"] = 4;
        AddAttribute(buffer, "spawnCount", kVFXValueFloat, 0);
        AddAttribute(buffer, "position", kVFXValueFloat3, 1);
        buffer["initialData"]["data"] = std::vector<uint32_t>{0x3F800000, 0, 0, 0}; // one
        return recordCount++;
    }
    static void AddAttribute(GameData::Field& buffer, const char* name, VFXValueType type, int word)
    {
        GameData::Field& attribute = buffer["layout"].Append();
        attribute["name"] = name;
        attribute["type"] = int(type);
        attribute["offset"]["element"] = word;
    }

    // Values: they return the expression.

    int AddExpression(VFXValueType type)
    {
        GameData::Field& expression = infos["m_Expressions"]["m_Expressions"].Append();
        expression["op"] = int(kVFXExternalValue);
        expression["valueIndex"] = wordCount;
        expression["data[3]"] = int(type);
        wordCount += int(GetVFXValueTypeSize(type));
        return expressionCount++;
    }
    int AddFloat(float value) { return Add(kVFXValueFloat, "m_Float", value); }
    int AddInt(int value) { return Add(kVFXValueInt32, "m_Int", value); }
    int AddBool(bool value) { return Add(kVFXValueBoolean, "m_Bool", value); }
    int AddRange(float from, float to)
    {
        const int expression = AddExpression(kVFXValueFloat2);
        GameData::Field& value = infos["m_PropertySheet"]["m_Vector2f"]["m_Array"].Append();
        value["m_ExpressionIndex"] = expression;
        value["m_Value"]["x"] = from;
        value["m_Value"]["y"] = to;
        return expression;
    }
    template <class T>
    int Add(VFXValueType type, const char* list, T value)
    {
        const int expression = AddExpression(type);
        GameData::Field& stored = infos["m_PropertySheet"][list]["m_Array"].Append();
        stored["m_ExpressionIndex"] = expression;
        stored["m_Value"] = value;
        return expression;
    }

    GameData::Field& AddSystem(VFXSystemType type, const char* name)
    {
        GameData::Field& system = stored["m_Systems"].Append();
        system["type"] = int(type);
        system["name"] = name;
        return system;
    }
    static GameData::Field& AddTask(GameData::Field& system, uint32_t type)
    {
        GameData::Field& task = system["tasks"].Append();
        task["type"] = int(type);
        return task;
    }
    static void Map(GameData::Field& mappings, const char* name, int index)
    {
        GameData::Field& mapping = mappings.Append();
        mapping["nameId"] = name;
        mapping["index"] = index;
    }
    /// `list`: what the event does with the system.
    void AddEvent(const char* name, const char* list, uint32_t system)
    {
        GameData::Field& event = infos["m_Events"].Append();
        event["name"] = name;
        event[list] = std::vector<uint32_t>{system};
    }

    GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
    GameData::Field& infos = stored["m_Infos"];
    int recordCount = 0;
    int expressionCount = 0;
    int wordCount = 0;
};
