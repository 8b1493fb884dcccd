#pragma once

class Object;
class Quaternionf;
class Transform;
class Vector3f;

// Copies of objects while the game runs. A game object comes with its components and all its descendants, and so does a
// component with its game object; any other object comes alone. References among what is copied lead to the copies, all
// others to where they led before.
//
//     if (Object* enemy = InstantiateObjectAt(*m_EnemyPrefab, position, rotation))
//
// The answer is the clone of the source itself, named "Enemy(Clone)". All clones awake before the call returns, and
// scripts may then destroy anything: the answer is null when the clone is gone. Main thread only.

Object* CloneObject(Object& source);
template <class T> // whose clone is of the same class
T* CloneObject(T& source)
{
    return static_cast<T*>(CloneObject(static_cast<Object&>(source)));
}

/// Without `instantiateInWorldSpace`, the clone lies in its parent as the source does in its own.
Object* InstantiateObjectWithParent(Object& source, Transform& parent, bool instantiateInWorldSpace);

// Position and rotation are given in the world.
Object* InstantiateObjectAt(Object& source, const Vector3f& position, const Quaternionf& rotation);
Object* InstantiateObjectWithParentAt(Object& source, Transform& parent, const Vector3f& position,
                                      const Quaternionf& rotation);
