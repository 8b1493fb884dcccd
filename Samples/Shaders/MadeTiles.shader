#pragma shader Sample/MadeTiles
#pragma property _Picture texture white ProceduralTextureStack.Ground(1)
#pragma property _Feedback vector 4
#pragma include Tiles.glsl
