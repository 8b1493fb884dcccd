#pragma once

/// The calls of the script class "QuarnEngine.Application".
void RegisterApplicationBindings();
