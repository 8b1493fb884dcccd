#pragma once

#include <cstddef>
#include <cstdint>

struct TrenoxObject;

/// The memory of script objects: a conservative collector that never moves anything.
///
/// Roots are the stacks of attached threads, the static data of the script library, strong handles, and nothing else:
/// the player keeps what it needs through handles. It may still hold a fresh reference in heap memory for the length of
/// a call. Collections therefore happen only when the player asks, and at Rest(), where no script call is under way.
namespace Scripting::Collector
{

void Start();

/// Returns memory full of zeros, or null if there is none. Memory without references is not searched for any.
void* Allocate(size_t size, bool hasReferences = true);

/// Makes the finalizer of its class run once the object is out of reach.
void AddFinalizer(TrenoxObject* object);
void DropFinalizer(TrenoxObject* object);

void Collect();

/// Runs every finalizer that is left, also for objects in reach. Nobody may use them afterwards.
void FinalizeAll();

/// Called between two script calls of the main thread. Runs finalizers, and collects if there may be enough garbage.
void Rest();

/// With 0, nothing is collected. With 1, the collector decides by itself, and with 2, it collects only on request.
void SetMode(int mode);

int64_t GetUsedSize();
int64_t GetHeapSize();

/// Stops all attached threads but this one until StartWorld(). Nobody may allocate objects or free handles meanwhile.
void StopWorld();
void StartWorld();

/// Calls the function with each word of the library's static data, which may refer to objects.
void ForEachStaticWord(void (*function)(void* word, void* userData), void* userData);

uint32_t NewHandle(TrenoxObject* object);
uint32_t NewWeakHandle(TrenoxObject* object, bool trackResurrection);
TrenoxObject* GetTarget(uint32_t handle);
void FreeHandle(uint32_t handle);

} // namespace Scripting::Collector
