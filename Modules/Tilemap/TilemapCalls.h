#pragma once

// What scripts can call of the module.

void BindTilemapCalls();
