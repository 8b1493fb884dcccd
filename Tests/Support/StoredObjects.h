#pragma once

#include "GameData/SerializedFile.h"

#include <string>

class Object;

// Puts stored objects into objects of the engine, and back, without any files:
//
//     GameData::StoredObject stored = GameData::DefaultTagManager();
//     stored["tags"] = std::vector<std::string>{"Lamp"};
//     ReadStored(*tagManager, stored);
//     EXPECT_EQ(WriteStored(*tagManager), StoredBytes(stored));
//     EXPECT_EQ(DescribeLayout(*tagManager), DescribeLayout(stored));

/// Reads data in the present layout.
void ReadStored(Object& object, const GameData::StoredObject& stored);
/// Reads data in any layout and byte order.
void ReadStoredWithTypeTree(Object& object, const GameData::StoredObject& stored,
                            GameData::ByteOrder order = GameData::ByteOrder::Little);

/// The object as it is now, field by field. References hold the instance ID in place of the file.
GameData::StoredObject TakeStored(Object& object, uint64_t transferFlags = 0);

std::string StoredBytes(const GameData::StoredObject& stored, GameData::ByteOrder order = GameData::ByteOrder::Little);
std::string WriteStored(Object& object, uint64_t transferFlags = 0);

/// The type tree, a line for each field.
std::string DescribeLayout(Object& object);
std::string DescribeLayout(const GameData::StoredObject& stored);

/// Every field tells its own place: to show that a routine finds them all. Truth values take turns, references hold an
/// instance ID, and empty sequences get elements.
void FillWithDistinctValues(GameData::StoredObject& stored);

/// An object with its default values stores exactly this, and brings every field back. References to game objects are
/// left out: there are none to be found.
void ExpectStoredAs(Object& object, GameData::StoredObject stored);
