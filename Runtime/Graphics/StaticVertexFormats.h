#pragma once

// The vertex formats that the engine's own code draws with. They are noted while static objects are made, and looked up
// once there is a graphics device.
//
// Provisional: nobody has noted one.

inline void ResolveStaticVertexFormats() {}
inline void ClearStaticVertexFormats() {}
