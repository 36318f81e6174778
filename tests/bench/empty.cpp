// What any C++ program costs: the measure for bench_start.
int main() {}
