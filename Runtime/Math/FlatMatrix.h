#pragma once

class Matrix4x4f;
class Quaternionf;
class Vector3f;

// Scripts that set a scale by two numbers leave no depth. What they scale is flat, and has neither a normal nor an
// inverse.

/// Lets flat things face forward again. Returns false for others, which are left as they are.
bool RestoreDepth(Matrix4x4f& objectToWorld);

/// The matrix by which shaders find normals, also those of flat things.
Matrix4x4f GetWorldToObject(const Matrix4x4f& objectToWorld);

/// Gives a flat object a depth of 1, also where a parent's scale makes it flat. `rotation` is the object's in the
/// world. Returns what the depth adds to the object's own scale.
Vector3f RestoreDepthBelowParents(Matrix4x4f& objectToWorld, const Quaternionf& rotation);
