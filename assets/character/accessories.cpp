// What a character can wear. The head's top is at -150, its eyes at -95 and 24 px from the middle.
#include "assets/character/pen.h"

namespace tarv::character {

namespace {

// Shared by the drawings below. Glass alone has a second argument, an opacity, so that the eyes
// under a lens still show.
const Color black = rgb(0x35313F), white = rgb(0xFFFFFF), red = rgb(0xD8405A), gold = rgb(0xF0BE3C),
            blue = rgb(0x3E7BDD), green = rgb(0x36A46B), violet = rgb(0x6C55C7), brown = rgb(0x8A5A34),
            glass = rgb(0xCBE8FF, 0.4F);

// Mirrors a drawing about the middle: callers multiply x by the side and leave y alone, so side *
// 24 gives -24 and then 24. The right half is painted second and covers the left where they
// overlap.
void both_sides(const std::function<void(float)>& draw) {
  draw(-1);
  draw(1);
}

// Accessories are painted over the body, so only the strips that stick out beside it are drawn.
// Their inner edge at 60 follows the body's side, which is 64 from the middle at its widest.
void cape(Pen& pen) {
  both_sides([&](float side) {
    pen.blob({{side * 40, -70},
              {side * 62, -64},
              {side * 84, -14},
              {side * 74, -4},
              {side * 60, -12},
              {side * 60, -44}},
             red);
  });
  // Painted after the strips to cover their upper ends. The clasp sits on the middle point of this
  // collar.
  pen.line({{-54, -66}, {0, -54}, {54, -66}}, rgb(0xB52E48), 11);
  pen.oval({0, -54}, 7, 7, gold);
}
// The ribbon comes first, because the disc covers its tip: the disc reaches up to -36 - 13 = -49,
// the tip is at -44. The smaller oval leaves a rim of 5 px.
void medal(Pen& pen) {
  pen.line({{-30, -66}, {0, -44}, {30, -66}}, blue, 7);
  pen.oval({0, -36}, 13, 13, gold);
  pen.oval({0, -36}, 8, 8, rgb(0xD79B22));
}
// Both halves start at (0, -60), and the knot is painted last to hide where they meet.
void bowtie(Pen& pen) {
  both_sides([&](float side) { pen.blob({{0, -60}, {side * 24, -72}, {side * 25, -48}}, red); });
  pen.oval({0, -60}, 6, 7, rgb(0xA82A43));
}
// The hanging end goes first, so that the wrap around the neck covers its top.
void scarf(Pen& pen) {
  pen.line({{24, -58}, {30, -38}, {27, -20}}, rgb(0x2E8A5A), 15);
  pen.line({{-54, -66}, {0, -54}, {54, -66}}, green, 17);
}
// Sized to cover the feet of draw_body, which reach from 6 to 50 px on either side; move both
// together.
void shoes(Pen& pen) {
  both_sides([&](float side) {
    pen.blob({{side * 8, -12}, {side * 30, -16}, {side * 52, -6}, {side * 50, 3}, {side * 8, 3}}, white);
    pen.line({{side * 9, 2}, {side * 50, 2}}, red, 4);
    pen.line({{side * 22, -12}, {side * 30, -8}}, rgb(0x9AA0AE), 3);
  });
}
// Taller than the shoes: the shafts start at -26 and so overlap the bottom of the body.
void boots(Pen& pen) {
  both_sides([&](float side) {
    pen.blob({{side * 12, -26},
              {side * 40, -26},
              {side * 42, -10},
              {side * 54, -4},
              {side * 52, 3},
              {side * 10, 3}},
             gold);
    pen.line({{side * 13, -24}, {side * 39, -24}}, rgb(0xC9952A), 5);
  });
}

// Centred on the eyes of draw_eye. The arms start at 24 + 19 = 43, the outer edge of the lens.
void glasses(Pen& pen) {
  both_sides([&](float side) {
    pen.oval({side * 24, -95}, 19, 18, glass);
    pen.outline({side * 24, -95}, 19, 18, black, 4.5F);
    pen.line({{side * 43, -97}, {side * 58, -102}}, black, 4);
  });
  // The lenses' inner edges are at 24 - 19 = 5, so a bridge that ends at 6 touches both rims.
  pen.line({{-6, -98}, {0, -101}, {6, -98}}, black, 4);
}
void shades(Pen& pen) {
  both_sides([&](float side) {
    pen.blob({{side * 5, -106}, {side * 44, -107}, {side * 41, -85}, {side * 24, -80}, {side * 9, -86}},
             black);
    pen.line({{side * 18, -99}, {side * 27, -99}}, rgb(0xFFFFFF, 0.5F), 4);
    pen.line({{side * 42, -102}, {side * 58, -104}}, black, 4.5F);
  });
  // Reaches 2 px into each lens, whose inner edge is 5 px from the middle, so no gap shows.
  pen.line({{-7, -102}, {7, -102}}, black, 5);
}
// The cord goes first: it starts about 20 px from the lens's centre, where the rim, 19 px out and
// 4.5 wide, hides its end.
void monocle(Pen& pen) {
  pen.line({{43, -88}, {50, -66}, {44, -44}}, gold, 2.5F);
  pen.oval({24, -95}, 19, 19, glass);
  pen.outline({24, -95}, 19, 19, gold, 4.5F);
}

// The lower edge rises from -124 at the sides to -130 in the middle to follow the round forehead.
// The band then covers that edge.
void beanie(Pen& pen) {
  pen.blob({{-56, -124}, {-48, -152}, {0, -176}, {48, -152}, {56, -124}, {0, -130}}, blue);
  pen.line({{-53, -126}, {0, -133}, {53, -126}}, rgb(0x2C5FB4), 15);
  pen.oval({0, -178}, 11, 11, white);
}
void cap(Pen& pen) {
  pen.blob({{-54, -126}, {-46, -156}, {0, -172}, {46, -156}, {54, -126}, {0, -131}}, green);
  // The peak points to the right only, so the cap isn't symmetric.
  pen.blob({{8, -132}, {52, -130}, {88, -120}, {84, -113}, {44, -118}}, rgb(0x277B50));
  pen.oval({0, -171}, 5, 4, rgb(0x277B50));
}
void beret(Pen& pen) {
  pen.blob({{-52, -130}, {-66, -152}, {-30, -174}, {30, -168}, {58, -144}, {50, -130}, {0, -136}}, black);
  pen.line({{-18, -171}, {-22, -182}}, black, 5);
}
// A shape and not a blob, since smoothing would round off the spikes.
void crown(Pen& pen) {
  pen.shape({{-40, -136}, {-46, -178}, {-22, -158}, {0, -186}, {22, -158}, {46, -178}, {40, -136}}, gold);
  pen.line({{-38, -139}, {0, -142}, {38, -139}}, rgb(0xD79B22), 8);
  // Comparing with 0 is exact here, as x comes straight from the list: the middle jewel is red,
  // the outer two are blue.
  for (const float x : {-22.0F, 0.0F, 22.0F}) pen.oval({x, -152}, 4, 5, x == 0 ? red : blue);
}
void wizard(Pen& pen) {
  pen.blob({{-38, -138}, {-14, -178}, {16, -204}, {23, -194}, {22, -172}, {38, -138}}, violet);
  // The brim follows the cone to cover its base at -138.
  pen.blob({{-70, -134}, {0, -148}, {70, -134}, {0, -122}}, rgb(0x4E3BA0));
  pen.oval({-6, -162}, 5, 5, gold);
  pen.oval({11, -178}, 4, 4, gold);
  pen.oval({14, -154}, 3.5F, 3.5F, gold);
}
void tophat(Pen& pen) {
  pen.shape({{-33, -138}, {-37, -192}, {37, -192}, {33, -138}}, black);
  // As wide as the top edge of the shape, 37 px either way, so that it reads as the hat's flat
  // top.
  pen.oval({0, -192}, 37, 6, rgb(0x4A4660));
  pen.line({{-33, -148}, {0, -145}, {33, -148}}, red, 11);
  pen.line({{-56, -138}, {0, -133}, {56, -138}}, black, 10);
}
void party(Pen& pen) {
  pen.shape({{-32, -138}, {3, -196}, {34, -138}}, rgb(0xF06AA0));
  // The stripes' ends are worked out to lie on or just inside the cone's sides: at -153 the left
  // side is at -32 + 35 * 15 / 58, about -23. A change to the cone needs new ends.
  pen.line({{-23, -153}, {27, -148}}, white, 6);
  pen.line({{-12, -171}, {17, -168}}, gold, 6);
  pen.oval({3, -196}, 9, 9, gold);
}
void headphones(Pen& pen) {
  pen.line({{-62, -100}, {-52, -146}, {0, -166}, {52, -146}, {62, -100}}, black, 9);
  // The cups are painted over the ends of the band at 62.
  both_sides([&](float side) {
    pen.oval({side * 62, -94}, 13, 20, black);
    pen.oval({side * 66, -94}, 7, 13, red);
  });
}
// Worn pushed up: the lenses are at -131, well above the eyes at -95.
void goggles(Pen& pen) {
  pen.line({{-56, -122}, {0, -134}, {56, -122}}, brown, 11);
  both_sides([&](float side) {
    pen.oval({side * 20, -131}, 19, 16, rgb(0xB98A4A));
    pen.oval({side * 20, -131}, 13, 11, rgb(0x9ED8F5));
    // The offsets aren't multiplied by the side, so the glint is on the left of both lenses, as
    // from one light: from -26 to -19 and from 14 to 21.
    pen.line({{side * 20 - 6, -134}, {side * 20 + 1, -137}}, white, 3.5F);
  });
}
void antenna(Pen& pen) {
  both_sides([&](float side) {
    pen.line({{side * 12, -146}, {side * 16, -172}, {side * 30, -190}}, black, 4.5F);
    pen.oval({side * 31, -193}, 9, 9, gold);
  });
}
// Sits off the middle and mirrors about x = 30, so its loops reach 3 and 57.
void bow(Pen& pen) {
  both_sides([&](float side) {
    pen.blob({{30, -148}, {30 + side * 27, -166}, {30 + side * 28, -136}}, rgb(0xF06AA0));
  });
  pen.oval({30, -149}, 7, 8, rgb(0xC94780));
}
void flower(Pen& pen) {
  for (int i = 0; i < 5; i++) {
    // Petals are 72 degrees apart. Sine for x and minus cosine for y put the first one straight
    // above the centre, at (34, -158), and the next ones clockwise.
    const float turn = static_cast<float>(i) / 5 * 6.2831853F;
    pen.oval({34 + 12 * std::sin(turn), -146 - 12 * std::cos(turn)}, 9, 9, rgb(0xFFF3F6));
  }
  pen.oval({34, -146}, 7, 7, gold);
}

}  // namespace

// The table is static, so the span stays valid after the return. A drawing needs a row here to get
// packs; its name is both what draw_layer looks up and the start of the packs' names, and must
// differ from the furs' and characters' names, which are looked up first.
std::span<const Accessory> accessories() {
  static constexpr Accessory all[] = {{"antenna", antenna},
                                      {"beanie", beanie},
                                      {"beret", beret},
                                      {"boots", boots},
                                      {"bow", bow},
                                      {"bowtie", bowtie},
                                      {"cap", cap},
                                      {"cape", cape},
                                      {"crown", crown},
                                      {"flower", flower},
                                      {"glasses", glasses},
                                      {"goggles", goggles},
                                      {"headphones", headphones},
                                      {"medal", medal},
                                      {"monocle", monocle},
                                      {"party", party},
                                      {"scarf", scarf},
                                      {"shades", shades},
                                      {"shoes", shoes},
                                      {"tophat", tophat},
                                      {"wizard", wizard}};
  return all;
}

}  // namespace tarv::character
