#pragma once

namespace Scripting
{

/// The assembly of classes that name none, such as "Game.dll". Each script library defines it.
extern const char* const kScriptAssembly;

} // namespace Scripting
