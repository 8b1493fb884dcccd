#pragma once

#include <cstdint>

class Object;
struct NativeTypeRecord;

/// When objects of a class awake, among those that awake together. Classes that say nothing have a place by what they
/// are derived from.
namespace AwakeOrderTable
{
constexpr uint32_t kScriptQueue = 22; ///< near the end: all that scripts may want is awake

/// Fills the table. Call it once the classes have their runtime indices.
void Initialize();
void Cleanup();

/// Places a class, not those derived from it. Within a queue, lower orders awake first.
void Set(const NativeTypeRecord& type, uint32_t queue, int32_t executionOrder);

uint32_t GetQueue(const NativeTypeRecord& type);

/// The order of the object's script, or else that of its class.
int32_t GetExecutionOrder(Object& object);
} // namespace AwakeOrderTable
