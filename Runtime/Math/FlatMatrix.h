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

/// Gives what is flat a depth of 1, also where its parents are, whichever way it is turned below them. Returns what
/// that adds to its scale.
Vector3f RestoreDepthBelowParents(Matrix4x4f& objectToWorld, const Quaternionf& rotation);
