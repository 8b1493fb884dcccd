#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

class Object;

// Whether a class is stored as the test-side encoder stores it, field by field. The encoder's description has every
// field; the values don't matter:
//
//     GameData::StoredObject stored = GameData::DefaultTagManager();
//     FillWithDistinctValues(stored);
//     ReadStoredObject(tags, stored);
//     ExpectStoredAs(tags, stored);

/// Gives sequences two elements. Truth values take turns.
void FillWithDistinctValues(GameData::StoredObject& object);

/// Reads the object's bytes in their present layout, and nothing else: no checks, no awakening. References become the
/// stored path IDs.
void ReadStoredObject(Object& object, const GameData::StoredObject& stored);

/// Reads the object by the stored type tree, whatever its layout. Needs the object system.
void ReadOlderStoredObject(Object& object, const GameData::StoredObject& stored);

/// Compares the bytes that the engine writes, and its description of them.
void ExpectStoredAs(Object& object, const GameData::StoredObject& stored);
