#pragma once

#include <cstdint>

class Object;

/// Whether anybody follows changes of objects. Ask before telling: almost always nobody does.
inline uint32_t s_ObjectDispatcherActive = 0;

/// Tells those who follow native objects what became of them.
namespace ObjectDispatcher
{
// Provisional: nobody can follow changes yet.
inline void ObjectCreated(Object*) {}
inline void ObjectChanged(Object*) {}
inline void ObjectDestroyed(Object*) {}
} // namespace ObjectDispatcher

/// What every change of an object from code ends with.
inline void ReportObjectChanged(Object* object)
{
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(object);
}
