/*
 * Draws the bare character in one fur colour, standing as the pen's pose says. Painting goes from
 * back to front, so the order decides what shows: ears, feet and free arms, then the body over
 * their inner ends, the belly and face, and last the computer with the hands on it. The helpers
 * read the pose for what to draw, but give coordinates for an upright body, which the pen then
 * moves.
 */
#include "assets/character/pen.h"

namespace tarv::character {

namespace {

const Color ink = rgb(0x16131F), white = rgb(0xFFFFFF), blush = rgb(0xFF7A8A, 0.35F);

Color lighter(Color color, float by) {
  color.l = std::clamp(color.l + by, 0.0F, 1.0F);
  return color;
}

// The angle counts from straight out, downwards: 1 puts the hand about 16 px out and 25 below the
// shoulder, and a negative one raises it. The middle point is pushed 3 px outwards, which bends
// the arm.
void draw_arm(Pen& pen, float side, float angle, Color color) {
  const Point shoulder{side * 54, -62};
  const float x = std::cos(angle) * 30, y = std::sin(angle) * 30;
  pen.line({shoulder,
            {shoulder.x + side * (x * 0.5F + 3), shoulder.y + y * 0.5F},
            {shoulder.x + side * x, shoulder.y + y}},
           color, 19);
}

void draw_eye(Pen& pen, float x, Color dark) {
  constexpr float y = -95;
  switch (pen.pose().eyes) {
    case Eyes::closed:
      return pen.line({{x - 7, y + 1}, {x, y + 4}, {x + 7, y + 1}}, dark, 4);
    case Eyes::happy:
      return pen.line({{x - 8, y + 4}, {x, y - 5}, {x + 8, y + 4}}, dark, 4.5F);
    case Eyes::open:
    case Eyes::down:
      // Looking down shifts the pupil and its glint by 5 px; the white stays.
      const float down = pen.pose().eyes == Eyes::down ? 5 : 0;
      pen.oval({x, y}, 11, 14, white);
      pen.oval({x, y + 1 + down}, 7, 9, ink);
      pen.oval({x + 2.5F, y - 3 + down}, 2.5F, 2.5F, white);
  }
}

void draw_computer(Pen& pen) {
  pen.shape({{-38, -44}, {38, -44}, {42, -4}, {-42, -4}}, rgb(0x8A90A0));
  pen.shape({{-35, -41}, {35, -41}, {38, -7}, {-38, -7}}, rgb(0xA9AFBE));
  pen.oval({0, -24}, 5, 5, white);
  pen.line({{-48, -2}, {48, -2}}, rgb(0x6C7282), 5);
}

}  // namespace

void draw_body(Pen& pen, Color fur) {
  fur.l = std::max(fur.l, 0.32F);  // seen on a dark desktop too
  const Color shade = lighter(fur, -0.07F), light = lighter(fur, 0.1F);
  // The limit is just above the floor of 0.32, so fur that was raised to the floor gets white
  // lines.
  const Color face = fur.l < 0.33F ? white : ink;  // lines must show on the darkest fur too
  // Ears and feet
  for (const float side : {-1.0F, 1.0F}) {
    pen.blob({{side * 52, -118}, {side * 54, -158}, {side * 44, -163}, {side * 16, -142}}, shade);
    pen.blob({{side * 46, -128}, {side * 48, -150}, {side * 42, -152}, {side * 28, -140}}, light);
    pen.oval({side * 28, -5}, 22, 9, shade);
  }
  // Free arms must come before the body, which hides their shoulders.
  if (!pen.pose().works) {
    draw_arm(pen, -1, pen.pose().left, shade);
    draw_arm(pen, 1, pen.pose().right, shade);
  }
  pen.blob({{0, -150},
            {34, -143},
            {58, -112},
            {64, -62},
            {56, -16},
            {30, -4},
            {0, -3},
            {-30, -4},
            {-56, -16},
            {-64, -62},
            {-58, -112},
            {-34, -143}},
           fur);
  pen.blob({{0, -66}, {30, -56}, {38, -32}, {24, -10}, {0, -7}, {-24, -10}, {-38, -32}, {-30, -56}}, light);
  draw_eye(pen, -24, face);
  draw_eye(pen, 24, face);
  for (const float side : {-1.0F, 1.0F}) pen.oval({side * 42, -78}, 8, 5, blush);
  if (pen.pose().eyes == Eyes::happy) {
    pen.blob({{-9, -80}, {0, -78}, {9, -80}, {6, -70}, {0, -67}, {-6, -70}}, rgb(0x7A2438));
  } else {
    pen.line({{-6, -78}, {0, -74}, {6, -78}}, face, 3.5F);
  }
  // At work left and right aren't angles: they move a hand up or down by 5 px, from -29 at -1 to
  // -19 at 1.
  if (pen.pose().works) {
    draw_computer(pen);
    for (const float side : {-1.0F, 1.0F})
      pen.line({{side * 56, -52},
                {side * 58, -34},
                {side * 40, -24 + 5 * (side < 0 ? pen.pose().left : pen.pose().right)}},
               shade, 17);
  }
}

}  // namespace tarv::character
